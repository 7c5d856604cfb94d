// Git's porcelain status, numstat and C-style quoting of paths.
#include "workspace/git/changes.h"

#include "base/files.h"
#include "base/text.h"
#include "base/text_in_file.h"
#include "workspace/git/git.h"

#include <charconv>
#include <future>
#include <map>

namespace zizo {

namespace {

constexpr Milliseconds limit = 120s;
constexpr std::string_view rename_arrow = " -> ";

// Takes one path from the front of `text`, up to the arrow of a rename.
std::string take_path(std::string_view& text) {
    if (!text.starts_with('"')) {
        const std::string_view path = text.substr(0, text.find(rename_arrow));
        text.remove_prefix(path.size());
        return std::string(trim(path));
    }
    constexpr std::string_view letters = "abfnrtv", controls = "\a\b\f\n\r\t\v";
    std::string path;
    std::size_t at = 1;
    for (; at < text.size() && text[at] != '"'; ++at) {
        if (text[at] != '\\' || at + 1 == text.size()) {
            path += text[at];
            continue;
        }
        const std::string_view escape = text.substr(++at, 3);
        unsigned char byte = 0;
        if (std::from_chars(escape.begin(), escape.end(), byte, 8).ptr == escape.begin() + 3) {
            path += static_cast<char>(byte);
            at += 2;
        } else {
            const auto letter = letters.find(escape.front());
            path += letter == letters.npos ? escape.front() : controls[letter];
        }
    }
    text.remove_prefix(std::min(at + 1, text.size()));
    return path;
}

struct ListedPaths {
    std::string before, now; // the same, unless it was renamed
};

ListedPaths paths_of(std::string_view listed) {
    listed = trim(listed);
    const std::string first = take_path(listed);
    if (!listed.starts_with(rename_arrow)) return {first, first};
    listed = trim(listed.substr(rename_arrow.size()));
    return {first, take_path(listed)};
}

struct ChangedLineCounts {
    std::uint32_t added = 0, deleted = 0; // a binary file has hyphens there
};

std::map<std::string, ChangedLineCounts> counts_by_path(std::string_view numstat) {
    std::map<std::string, ChangedLineCounts> counts;
    for (const std::string_view line : split_lines(numstat)) {
        auto fields = split(line, "\t");
        if (fields.size() != 3) continue;
        auto& [added, deleted] =
            counts[fields[2].starts_with('"') ? take_path(fields[2]) : std::string(fields[2])];
        std::from_chars(fields[0].begin(), fields[0].end(), added);
        std::from_chars(fields[1].begin(), fields[1].end(), deleted);
    }
    return counts;
}

Result<fs::path> top_folder(const std::string& folder, std::stop_token stop) {
    const std::string said = TRY(run_git_text(folder, {"rev-parse", "--show-toplevel"}, limit, stop));
    return fs::path(said.substr(0, said.rfind('\n')));
}

bool looks_binary(const std::optional<std::string>& bytes) {
    constexpr std::size_t looked_at = 8000; // as git does
    return bytes && std::string_view(*bytes).substr(0, looked_at).contains('\0');
}

// Without the byte-order mark, which saving puts in front again.
std::optional<std::string> normalize_crlf(const std::optional<std::string>& bytes, bool binary) {
    if (!bytes || binary) return std::nullopt;
    return replace_all(text_in_file(*bytes), "\r\n", "\n");
}

} // namespace

Result<std::vector<GitStatusEntry>> git_status(const std::string& folder, std::stop_token stop) {
    // Each of the two looks at every file. This one fails where there is no commit yet.
    auto numstat = std::async([&] {
        return run_git_text(folder, {"diff", "--numstat", "HEAD"}, limit, stop);
    });
    const std::string status = TRY(run_git_text(folder, {"status", "--porcelain=v1"}, limit, stop));
    const auto counts = counts_by_path(numstat.get().value_or(""));

    std::vector<GitStatusEntry> entries;
    for (const std::string_view line : split_lines(status)) {
        if (line.size() < 4) continue;
        GitStatusEntry& entry =
            entries.emplace_back(std::string(trim(line.substr(3))), std::string(trim(line.substr(0, 2))));
        const auto [before, now] = paths_of(entry.path);
        if (const auto found = counts.find(now); found != counts.end() && before == now) {
            entry.additions = found->second.added;
            entry.deletions = found->second.deleted;
        }
    }
    return entries;
}

Result<std::string> git_diff_file(const std::string& folder, const std::string& file, std::stop_token stop) {
    const fs::path top = top_folder(folder, stop).value_or(folder);
    const auto [before, now] = paths_of(file);
    const auto changes = run_git_text(top, {"diff", "HEAD", "--", before, now}, limit, stop);
    if (changes && !is_blank(*changes)) return changes;

    std::error_code unknown;
    if (fs::is_other(fs::symlink_status(top / now, unknown))) return ""; // a pipe would never end
    // To git a lone hyphen is its standard input, wherever it stands.
    const auto whole =
        TRY(run_git(top, {"diff", "--no-index", "--", "/dev/null", now == "-" ? "./-" : now}, limit, stop));
    TRY(check_whole_answer(whole));
    return to_valid_utf8(whole.output.head);
}

Result<GitFileVersions> git_file_versions(const std::string& folder, const std::string& file,
                                          std::stop_token stop) {
    constexpr std::size_t largest = 5 * 1024 * 1024;
    const auto [before, now] = paths_of(file);
    const fs::path top = TRY(top_folder(folder, stop)), path = top / now;

    std::optional<std::string> head, working;
    if (auto shown = run_git(top, {"cat-file", "blob", "HEAD:" + before}, limit, stop);
        shown && shown->succeeded())
        head = std::move(shown->output.head);
    if (auto read = read_file(path, largest + 1)) working = std::move(*read);
    if ((head && head->size() > largest) || (working && working->size() > largest))
        return fail("This file is too large to compare here (over 5 MB).");

    const bool binary = looks_binary(head) || looks_binary(working);
    return GitFileVersions{normalize_crlf(head, binary), normalize_crlf(working, binary),
                           to_valid_utf8(path.string()), binary};
}

} // namespace zizo
