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
    const auto finding = [what](auto& search) {
        return [&search, what] {
            const std::string found = search();
            require(found.contains("unit9/needle."), fmt::format("{} found {}", what, found));
        };
    };
    const SideBySide times = compare(20, finding(ours), finding(theirs));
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
    const auto ours = [&](std::string tool, Json arguments) {
        return [&, tool, arguments] { return write_json(calls.call(tool, arguments).data); };
    };
    const auto theirs = [](std::vector<std::string> command) {
        return [=] { return run_process({.arguments = command}).value().output.text(); };
    };

    const std::string sources = folder / "sources", names = folder / "names";
    replace_file(folder / "sources/part9/module19/unit9/needle.cpp", "a rare text\n").value();
    replace_file(folder / "names/part9/module19/unit9/needle.jpeg", "").value();
    measure_against("search_in_files, a text that occurs once in 20,000 sources", "1", "ripgrep",
                    ours("search_in_files", {{"folder", sources}, {"query", "Rare Text"}}),
                    theirs({"rg", "-i", "-F", "--no-ignore", "--hidden", "Rare Text", sources}));
    measure_against("find_files, 40,000 entries", "0.5", "fd",
                    ours("find_files", {{"root", names}, {"name_contains", "NEEDLE"}}),
                    theirs({"fdfind", "-i", "-F", "--no-ignore", "--hidden", "NEEDLE", names}));
}

} // namespace
} // namespace zizo

int main() { zizo::measure(); }
