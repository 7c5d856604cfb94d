#include "agent/safety/commands/names_as_options.h"

#include "base/folder_entries.h"

#include <algorithm>
#include <fnmatch.h>
#include <set>

namespace zizo {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view wildcards = "*?[";

// Within quotes it is no pattern of the shell's.
std::set<std::string> open_patterns(const ReadLine& line) {
    std::set<std::string> patterns;
    for (const ShellCommand& command : line.written().commands)
        for (const ShellWord& word : command.words) {
            const bool is_written_there = word.end > word.begin;
            const char first = is_written_there    ? line.text()[word.begin]
                               : word.text.empty() ? ' '
                                                   : word.text[0];
            if (wildcards.contains(first)) patterns.insert(word.text);
        }
    return patterns;
}

bool means_more(std::string_view name) {
    constexpr std::string_view signs = "-+@|";
    return signs.contains(name.front()) || name.back() == '|';
}

std::optional<fs::path> option_among(const fs::path& folder, const std::string& pattern) {
    const std::string first = pattern.substr(0, pattern.find('/'));
    for (const fs::path& entry : entries_in(folder))
        if (const std::string name = entry.filename();
            means_more(name) && ::fnmatch(first.c_str(), name.c_str(), 0) == 0)
            return entry;
    return std::nullopt;
}

} // namespace

std::optional<NameAsOption> name_taken_for_option(const ReadLine& line) {
    const auto patterns = open_patterns(line);
    if (patterns.empty()) return std::nullopt;
    for (const PlainCommand& command : line.runs().commands)
        for (const std::string& word : command.arguments) {
            if (word == "--") break; // no option stands behind it
            if (!patterns.contains(word)) continue;
            if (auto file = option_among(command.folder, word)) return NameAsOption{word, std::move(*file)};
        }
    return std::nullopt;
}

} // namespace zizo
