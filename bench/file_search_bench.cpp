// The agent's file searches against ripgrep and fd, over the same files.

#include "agent/tools/files/file_search.h"
#include "base/files.h"
#include "base/process.h"
#include "measure.h"
#include "support/test_folder.h"
#include "support/tool_calls.h"

#include <random>

namespace zizo {
namespace {

template<class Ours, class Theirs>
void measure_against(std::string_view what, std::string_view reach, std::string_view with, Ours ours,
                     Theirs theirs) {
    const SideBySide times = compare(20, ours, theirs);
    const double our_best = std::ranges::min(times.ours), their_best = std::ranges::min(times.theirs);
    print_row(what, fmt::format("{:.1f} ms, {:.2f}", our_best, our_best / their_best), reach,
              fmt::format("{}: {:.1f} ms", with, their_best));
}

// 20,000 sources of some kilobytes in 2,000 folders, three deep.
void write_sources(const fs::path& root) {
    std::mt19937 random(1);
    static constexpr const char* words[] = {"return", "const",        "value", "if (",        ") {\n    ",
                                            "}\n",    "std::string ", "index", " = ",         "size()",
                                            ";\n",    "Result<",      "> ",    "// because ", "the ",
                                            "folder", "window, ",     "* ",    "for (auto",   "0x1F"};
    for (int file = 0; file < 20'000; ++file) {
        std::string text;
        const std::size_t length = std::size_t(1) << (9 + random() % 6);
        while (text.size() < length)
            text += words[random() % std::size(words)];
        const int folder = file / 10;
        const fs::path place =
            root / fmt::format("part{}/module{}/unit{}", folder % 10, folder / 10 % 20, folder / 200);
        fs::create_directories(place);
        if (std::FILE* out = std::fopen((place / fmt::format("source_{}.cpp", file)).c_str(), "w")) {
            std::fwrite(text.data(), 1, text.size(), out);
            std::fclose(out);
        }
    }
}

void write_names(const fs::path& root) {
    for (int folder = 0; folder < 2'000; ++folder) {
        const fs::path place =
            root / fmt::format("part{}/module{}/unit{}", folder % 10, folder / 10 % 20, folder / 200);
        fs::create_directories(place);
        for (int file = 0; file < 19; ++file)
            std::fclose(std::fopen((place / fmt::format("Picture {}-{}.jpeg", folder, file)).c_str(), "w"));
    }
}

void measure() {
    const TestFolder folder;
    write_sources(folder / "sources");
    write_names(folder / "names");
    ToolCalls calls;
    const GuardSettings settings(std::nullopt);
    add_file_search_tools(calls.tools, settings);
    const auto run = [](std::vector<std::string> command) {
        return [=] { [[maybe_unused]] const auto done = run_process({.arguments = command}); };
    };

    const std::string sources = folder / "sources", names = folder / "names";
    measure_against(
        "search_in_files, a text that does not occur in 20,000 sources", "1", "ripgrep",
        [&] {
            calls.call("search_in_files", {{"folder", sources}, {"query", "Absent Text"}});
        },
        run({"rg", "-i", "-F", "--no-ignore", "--hidden", "Absent Text", sources}));
    measure_against(
        "find_files, 40,000 entries", "0.5", "fd",
        [&] {
            calls.call("find_files", {{"root", names}, {"name_contains", "absent"}});
        },
        run({"fdfind", "-i", "-F", "--no-ignore", "--hidden", "absent", names}));
}

} // namespace
} // namespace zizo

int main() { zizo::measure(); }
