#include "agent/tools/files/file_search.h"

#include "agent/safety/guard_rules.h"
#include "agent/state/paths.h"
#include "base/all_cores.h"
#include "base/descriptor.h"
#include "base/files.h"
#include "base/folder_walk.h"
#include "base/text.h"
#include "base/text_finder.h"
#include "platform/folders.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <fcntl.h>
#include <unistd.h>

namespace zizo {

namespace {

using Kind = FolderEntry::Kind;

// What the system makes up as it is read: endless, and nothing of the user's.
bool is_made_up(std::string_view folder) { return folder == "/proc" || folder == "/sys" || folder == "/dev"; }

bool lies_in_made_up(const fs::path& root) {
    return path_within_dir(root, "/proc") || path_within_dir(root, "/sys");
}

// Where we keep copies and records of the user's work, which would be found before the work itself. Whoever
// asks for a folder in there gets it.
std::string own_folder() { return app_data_dir().value_or("").string(); }

ToolOutcome no_such_folder(const fs::path& root) {
    return tool_error(fmt::format("{} does not exist.", root.string()));
}

std::string joined(std::string_view folder, std::string_view name) {
    return std::string(folder).append(folder.ends_with('/') ? "" : "/").append(name);
}

// ---- find_files

constexpr std::size_t most_paths = 60, most_entries = 40'000;

bool is_searched_by_name(const std::string& folder) {
    static constexpr std::string_view slow_and_useless[] = {"node_modules",       "$recycle.bin", "windows",
                                                            "appdata/local/temp", ".git",         "target"};
    const std::string path = lower_case(folder);
    return !is_made_up(path) && std::ranges::none_of(slow_and_useless, [&](std::string_view part) {
        return path.find(part) != std::string::npos;
    });
}

std::vector<std::string> find_files_walk(const fs::path& root, std::string_view name_contains,
                                         const GuardConfig& config, std::stop_token stop) {
    const TextFinder wanted(name_contains);
    const std::string ours = own_folder();
    std::vector<std::string> found;
    std::size_t looked_at = 0;

    const auto look = [&](const std::string& folder, std::span<const FolderEntry> entries,
                          std::vector<std::string_view>& enter) -> FolderReport {
        std::vector<std::string> matches;
        for (const auto& [name, kind] : entries) {
            const std::string path = joined(folder, name);
            if (path == ours) continue;
            if (matches.size() < most_paths && wanted.found_in(name) &&
                !is_path_denied(config, "find_files", path))
                matches.push_back(path);
            if (kind == Kind::folder && is_searched_by_name(path)) enter.push_back(name);
        }
        return [&found, &looked_at, count = entries.size(), matches = std::move(matches)]() mutable {
            std::ranges::move(matches, std::back_inserter(found));
            looked_at += count;
            return found.size() < most_paths && looked_at < most_entries;
        };
    };
    walk_folders(root, look, stop);
    found.resize(std::min(found.size(), most_paths));
    return found;
}

ToolOutcome find_files_tool(const ToolCallContext& context, const ToolArguments& arguments,
                            const GuardConfig& config) {
    const auto name = arguments.trimmed("name_contains");
    if (!name) return tool_error("name_contains is required");
    const fs::path root = arguments.trimmed("root") ? resolve_agent_path(arguments.text("root"))
                                                    : user_folder(UserFolder::home).value_or("/");
    if (!is_there(root)) return no_such_folder(root);

    std::vector<std::string> matches;
    for (const std::string& path : find_files_walk(root, *name, config, context.stop))
        matches.push_back(to_valid_utf8(path));
    if (context.stop.stop_requested()) return tool_error("Stopped.");
    const std::size_t count = matches.size();
    return {.text = fmt::format("{} match(es)", count),
            .data = {{"count", count}, {"matches", std::move(matches)}},
            .amount = counted(count, "match", "es")};
}

// ---- search_in_files

constexpr std::size_t most_files = 20'000, most_lines = 80, longest_line = 200;
constexpr std::size_t largest_file = 1'500'000;

bool is_searched_by_content(std::string_view folder, std::string_view name, std::string_view ours) {
    static constexpr std::string_view slow_and_useless[] = {"node_modules", ".git",  "target",      "dist",
                                                            "build",        ".next", "__pycache__", ".venv"};
    return std::ranges::find(slow_and_useless, name) == std::end(slow_and_useless) &&
           !is_made_up(joined(folder, name)) && joined(folder, name) != ours;
}

struct FoundFile {
    std::string path;
    Kind kind;
};

// In the order of the walk; one more than are searched, to tell that there are more.
std::vector<FoundFile> files_below(const fs::path& root, std::stop_token stop) {
    if (lies_in_made_up(root)) return {};
    // The note about a long output sends the model to search in that one file.
    std::error_code unknown;
    if (fs::is_regular_file(root, unknown)) return {{root, Kind::file}};
    const std::string ours = own_folder();
    std::vector<FoundFile> files;
    const auto look = [&](const std::string& folder, std::span<const FolderEntry> entries,
                          std::vector<std::string_view>& enter) -> FolderReport {
        std::vector<FoundFile> here;
        for (const auto& [name, kind] : entries)
            if (kind != Kind::folder)
                here.push_back({joined(folder, name), kind});
            else if (is_searched_by_content(folder, name, ours))
                enter.push_back(name);
        return [&files, here = std::move(here)]() mutable {
            std::ranges::move(here, std::back_inserter(files));
            return files.size() <= most_files;
        };
    };
    walk_folders(root, look, stop);
    files.resize(std::min(files.size(), most_files + 1));
    return files;
}

// Reads files one after the other into the same memory.
class FileReader {
public:
    // Nothing when it is too large or cannot be read. It need not be text: only a large one is looked at
    // first.
    std::string_view read(const FoundFile& file) {
        if (file.kind == Kind::other) return {};
        const Descriptor opened(::open(file.path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
        if (!opened || (file.kind == Kind::link && !is_regular(opened.get()))) return {};
        constexpr std::size_t first_piece = 64 * 1024;
        const std::string_view beginning = read_until(opened.get(), 0, first_piece);
        if (beginning.size() < first_piece) return beginning;
        if (!is_valid_utf8(first_bytes(beginning, first_piece - 1))) return {};
        const std::string_view whole = read_until(opened.get(), first_piece, largest_file + 1);
        return whole.size() > largest_file ? std::string_view() : whole;
    }

private:
    static bool is_regular(int file) {
        struct stat found;
        return ::fstat(file, &found) == 0 && S_ISREG(found.st_mode);
    }

    std::string_view read_until(int file, std::size_t length, std::size_t end) {
        while (length < end) {
            const auto count = ::read(file, bytes_.get() + length, end - length);
            if (count < 0 && errno == EINTR) continue;
            if (count < 0) return {};
            if (count == 0) break;
            length += count;
        }
        return {bytes_.get(), length};
    }

    std::unique_ptr<char[]> bytes_ = std::make_unique_for_overwrite<char[]>(largest_file + 1);
};

std::vector<std::string> matching_lines(const std::string& path, std::string_view text,
                                        const TextFinder& wanted) {
    std::vector<std::string> found;
    if (!wanted.found_in(text) || !is_valid_utf8(text)) return found;
    std::size_t number = 0;
    for (const std::string_view line : split_lines(text)) {
        ++number;
        if (!wanted.found_in(line)) continue;
        // The path stands before the first line of a file alone.
        found.push_back(fmt::format("{}:{}: {}", found.empty() ? to_valid_utf8(path) : "", number,
                                    first_characters(trim(line), longest_line)));
        if (found.size() == most_lines) break;
    }
    return found;
}

struct ContentSearch {
    std::vector<std::string> lines;
    bool stopped_early = false;
};

bool has_extension(const fs::path& path, const std::string& extension) {
    return lower_case(path.extension().string()) == "." + extension;
}

ContentSearch search_in_files_walk(const fs::path& folder, std::string_view query,
                                   const std::string& extension, const GuardConfig& config,
                                   std::stop_token stop) {
    const TextFinder wanted(query);
    const std::vector<FoundFile> files = files_below(folder, stop);
    const std::size_t searched = std::min(files.size(), most_files);

    // Files are taken in their order. So whenever enough was found, no later file can matter.
    std::vector<std::vector<std::string>> lines_of(searched);
    std::atomic<std::size_t> next = 0, found = 0;
    on_all_cores([&] {
        FileReader reader;
        while (found < most_lines && !stop.stop_requested()) {
            const std::size_t at = next++;
            if (at >= searched) return;
            if (!extension.empty() && !has_extension(files[at].path, extension)) continue;
            lines_of[at] = matching_lines(files[at].path, reader.read(files[at]), wanted);
            if (!lines_of[at].empty() && is_path_denied(config, "search_in_files", files[at].path))
                lines_of[at].clear();
            found += lines_of[at].size();
        }
    });

    ContentSearch result{.lines = {}, .stopped_early = files.size() > searched};
    for (std::size_t at = 0; at < searched && result.lines.size() < most_lines; ++at) {
        std::ranges::move(lines_of[at], std::back_inserter(result.lines));
        if (result.lines.size() >= most_lines) result.stopped_early = at + 1 < files.size();
    }
    result.lines.resize(std::min(result.lines.size(), most_lines));
    return result;
}

std::string extension_filter(const ToolArguments& arguments) {
    const std::string written = arguments.trimmed("extension").value_or("");
    std::string_view extension = written;
    while (extension.starts_with("*."))
        extension.remove_prefix(2);
    while (extension.starts_with("."))
        extension.remove_prefix(1);
    return lower_case(extension);
}

ToolOutcome search_in_files_tool(const ToolCallContext& context, const ToolArguments& arguments,
                                 const GuardConfig& config) {
    const auto folder = arguments.trimmed("folder"), query = arguments.trimmed("query");
    if (!folder || !query) return tool_error("search_in_files needs 'folder' and 'query'");

    const fs::path root = resolve_agent_path(*folder);
    if (!is_there(root)) return no_such_folder(root);

    const auto [lines, stopped_early] =
        search_in_files_walk(root, *query, extension_filter(arguments), config, context.stop);
    if (context.stop.stop_requested()) return tool_error("Stopped.");
    if (lines.empty())
        return tool_ok(stopped_early
                           ? "No matches in the files scanned - narrow the folder or add an extension filter."
                           : "No matches.");
    std::string result = join(lines, "\n");
    if (stopped_early) result += "\n…(stopped early - narrow the search for more)";
    return {.text = fmt::format("{} match{}", lines.size(), lines.size() == 1 ? "" : "es"),
            .data = {{"result", std::move(result)}},
            .amount = counted(lines.size(), "match", "es")};
}

} // namespace

void add_file_search_tools(ToolSet& tools, const GuardSettings& settings) {
    tools.add("find_files", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return find_files_tool(context, arguments, settings.load_guard_config());
    });
    tools.add("search_in_files", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return search_in_files_tool(context, arguments, settings.load_guard_config());
    });
}

} // namespace zizo
