/*
 * Turns a folder on disk into a short text for a model: reads its entries, works out what kind of
 * project they make up, and writes both down line by line. read_folder_context gathers the facts
 * in a FolderContext, and folder_context_block makes the text of it; folder_shown_in starts from a
 * file manager's window instead of a path. The entries are counted before the list is cut, so that
 * the text can say how many it leaves out.
 */
#include "desktop/folder_context.h"

#include "base/outside_text.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <map>

namespace zizo {

namespace {

namespace fs = std::filesystem;

struct Marker {
    std::string_view name, kind;
};

// One kind may have several; they stand together.
constexpr std::array markers = {
    Marker{"package.json", "Node.js/JavaScript project"},
    Marker{"Cargo.toml", "Rust project"},
    Marker{"requirements.txt", "Python project"},
    Marker{"pyproject.toml", "Python project"},
    Marker{"Pipfile", "Python project"},
    Marker{"go.mod", "Go project"},
    Marker{"pom.xml", "Java/Kotlin project"},
    Marker{"build.gradle", "Java/Kotlin project"},
    Marker{"build.gradle.kts", "Java/Kotlin project"},
    Marker{"composer.json", "PHP project"},
    Marker{"Gemfile", "Ruby project"},
    Marker{"tsconfig.json", "TypeScript"},
    Marker{"Dockerfile", "Docker"},
    Marker{".git", "Git repository"},
};

// An error ends the listing without being reported: what was read until then is returned, and
// nothing for a folder that can't be opened.
std::vector<ListedEntry> read_entries(const fs::path& folder) {
    std::vector<ListedEntry> entries;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code unknown_kind;
        // symlink_status doesn't follow links, so a link to a folder counts as no folder. Neither
        // does an entry whose kind can't be found out.
        entries.push_back({to_valid_utf8(entry->path().filename().string()),
                           entry->symlink_status(unknown_kind).type() == fs::file_type::directory});
    }
    return entries;
}

std::vector<std::string> project_kinds(const std::vector<ListedEntry>& entries) {
    std::vector<std::string> kinds;
    for (const auto& marker : markers) {
        const auto is_marker = [&](const auto& entry) {
            return equal_ignoring_ascii_case(entry.name, marker.name);
        };
        // Comparing with the last kind is enough only because markers of one kind stand together:
        // requirements.txt and pyproject.toml give "Python project" once.
        if (!kinds.empty() && kinds.back() == marker.kind) continue;
        if (std::ranges::any_of(entries, is_marker)) kinds.emplace_back(marker.kind);
    }
    return kinds;
}

// Counts files only, by what follows the last dot, in lower case: a.TXT and b.txt give ".txt × 2".
// A name whose only dot comes first, such as .gitignore, has no extension here.
std::vector<std::string> commonest_extensions(const std::vector<ListedEntry>& entries) {
    constexpr std::size_t most = 5;
    std::map<std::string, int> counts;
    for (const auto& entry : entries) {
        const auto dot = entry.name.rfind('.');
        if (!entry.is_dir && dot != std::string::npos && dot != 0)
            ++counts[lower_case(entry.name.substr(dot + 1))];
    }
    std::vector<std::pair<std::string, int>> by_count(counts.begin(), counts.end());
    // The map hands them over in alphabetical order, and the stable sort keeps that among equal
    // counts, so the same folder gives the same lines.
    std::ranges::stable_sort(by_count, std::greater(), &std::pair<std::string, int>::second);
    std::vector<std::string> lines;
    for (const auto& [extension, count] : by_count)
        if (lines.size() < most) lines.push_back(fmt::format(".{} × {}", extension, count));
    return lines;
}

} // namespace

std::optional<FolderContext> folder_shown_in(WindowId window, FileManagers& file_managers,
                                             std::stop_token stop) {
    const auto folder = file_managers.folder_in(window, std::move(stop));
    return folder ? std::optional(read_folder_context(*folder)) : std::nullopt;
}

FolderContext read_folder_context(const fs::path& folder) {
    constexpr std::size_t most_entries = 80;
    FolderContext context;
    context.path = to_valid_utf8(folder.string());
    context.entries = read_entries(folder);
    context.total = context.entries.size();

    // File systems list in an order of their own. By name, the same entries are kept each time.
    std::ranges::sort(context.entries, {}, &ListedEntry::name);
    if (context.entries.size() > most_entries) context.entries.resize(most_entries);
    // Reorders only what the cut has left. false sorts before true, so folders come first, and
    // then names regardless of case.
    std::ranges::stable_sort(context.entries, {}, [](const ListedEntry& entry) {
        return std::pair(!entry.is_dir, lower_case(entry.name));
    });

    context.detected = project_kinds(context.entries);
    if (context.detected.empty()) context.detected = commonest_extensions(context.entries);
    return context;
}

std::string folder_context_block(const FolderContext& folder) {
    auto block = fmt::format("[FOLDER CONTENTS - real directory listing, not a guess]\nPath: {}\n",
                             on_one_line(folder.path));
    if (!folder.detected.empty())
        block += fmt::format("Detected: {}\n", on_one_line(join(folder.detected, ", ")));
    // With 200 entries, of which 80 were kept, this says "200 items total (showing first 80)".
    if (folder.entries.size() < folder.total)
        block += fmt::format("{} items total (showing first {}):\n", folder.total, folder.entries.size());
    else
        block += fmt::format("{} items:\n", folder.total);
    for (const auto& entry : folder.entries)
        block += fmt::format("- {}{}\n", on_one_line(entry.name), entry.is_dir ? "/" : "");
    return block;
}

} // namespace zizo
