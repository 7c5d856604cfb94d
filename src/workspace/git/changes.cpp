// Git's porcelain status, numstat and C-style quoting of paths.
#include "workspace/git/changes.h"

#include "base/file_text.h"
#include "base/files.h"
#include "base/text.h"
#include "base/text_in_file.h"
#include "workspace/git/git.h"

#include <algorithm>
#include <charconv>
#include <future>
#include <map>

namespace zizo {

namespace {

constexpr Milliseconds limit = 120s;
constexpr std::string_view rename_arrow = " -> ";

// Takes one path from the front of `text`, up to the arrow of a rename.
std::string take_path(std::string_view& text) {
    // Git's status puts a name with a space in quotes, so an arrow in bare text separates two
    // names. The arrow stays in `text`, by which paths_of() knows a rename.
    if (!text.starts_with('"')) {
        const std::string_view path = text.substr(0, text.find(rename_arrow));
        text.remove_prefix(path.size());
        return std::string(trim(path));
    }
    // The two pair by position: "n" at index 3 of `letters` stands for the line feed at index 3 of
    // `controls`.
    constexpr std::string_view letters = "abfnrtv", controls = "\a\b\f\n\r\t\v";
    std::string path;
    std::size_t at = 1;
    for (; at < text.size() && text[at] != '"'; ++at) {
        if (text[at] != '\\' || at + 1 == text.size()) {
            path += text[at];
            continue;
        }
        // Three octal digits are one byte: "\303\251" gives C3 A9, the UTF-8 of "é". `at` moves to
        // the first digit here and by two more below, and the loop steps over the last.
        const std::string_view escape = text.substr(++at, 3);
        unsigned char byte = 0;
        if (std::from_chars(escape.begin(), escape.end(), byte, 8).ptr == escape.begin() + 3) {
            path += static_cast<char>(byte);
            at += 2;
        } else {
            // An escaped quote or backslash is not among the letters and stands for itself.
            const auto letter = letters.find(escape.front());
            path += letter == letters.npos ? escape.front() : controls[letter];
        }
    }
    // The closing quote goes as well; the bound is for a text that ends without one.
    text.remove_prefix(std::min(at + 1, text.size()));
    return path;
}

struct ListedPaths {
    std::string before, now; // the same, unless it was renamed
};

// From `a.c -> "b c.c"` come "a.c" and "b c.c", both without quotes.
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
        // A tab in a name is written as "\t" within quotes, so the line of a file has just three
        // fields.
        if (fields.size() != 3) continue;
        // Numstat leaves a name with spaces bare. It is therefore taken whole, as take_path()
        // would cut it at an arrow that belongs to the name.
        auto& [added, deleted] =
            counts[fields[2].starts_with('"') ? take_path(fields[2]) : std::string(fields[2])];
        // On a hyphen from_chars() changes nothing, and the count stays 0.
        std::from_chars(fields[0].begin(), fields[0].end(), added);
        std::from_chars(fields[1].begin(), fields[1].end(), deleted);
    }
    return counts;
}

// By the name that the user has for it, which may lead over a link that git has followed.
Result<fs::path> top_folder(const fs::path& folder, std::stop_token stop) {
    // Asked in /link/src, git may answer "/real" and "../". Then `top` is /real, and `above` is
    // /link/src/../ shortened to /link. At the top itself the second line is empty.
    std::string said =
        TRY(run_git_text(folder, {"rev-parse", "--show-toplevel", "--show-cdup"}, limit, stop));
    said.pop_back();
    // The last line feed parts the two answers, so one within the folder's name does no harm.
    const std::size_t end = said.rfind('\n');
    const fs::path top = said.substr(0, end);
    const fs::path above = (folder / said.substr(end + 1) / "").lexically_normal().parent_path();
    std::error_code unknown;
    // When the two can't be compared this is false, and git's own name is taken.
    return fs::equivalent(above, top, unknown) ? above : top;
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

// The lines of a diff may be of two times: before its file became UTF-8, and after.
std::string text_in_diff(std::string_view diff, const fs::path& file) {
    if (is_valid_utf8(diff)) return std::string(diff);
    const auto lines = split(diff, "\n");
    // The file as it lies now is asked first. It may be UTF-8 by now or gone, and then only the
    // diff's own invalid lines can tell the older character set.
    std::string older = older_character_set(read_file(file).value_or(""));
    if (older.empty()) {
        std::string earlier;
        for (const std::string_view line : lines)
            if (!is_valid_utf8(line)) earlier.append(line).append("\n");
        older = older_character_set(earlier);
    }
    std::string text;
    // Each line is judged alone, so those that are UTF-8 already are not decoded a second time.
    for (const std::string_view line : lines)
        text.append(older.empty() || is_valid_utf8(line) ? to_valid_utf8(line)
                                                         : decode_character_set(line, older))
            .append("\n");
    text.pop_back();
    return text;
}

} // namespace

Result<std::vector<GitStatusEntry>> git_status(const std::string& folder, std::stop_token stop) {
    // Each of the two looks at every file. This one fails where there is no commit yet.
    auto numstat =
        std::async([&] { return run_git_text(folder, {"diff", "--numstat", "HEAD"}, limit, stop); });
    // If this returns early, the future's destructor waits for a numstat that has started, which
    // still refers to `folder` and `stop`.
    const std::string status = TRY(run_git_text(folder, {"status", "--porcelain=v1"}, limit, stop));
    // A failed count doesn't fail the listing; the entries keep their zeros.
    const auto counts = counts_by_path(numstat.get().value_or(""));

    std::vector<GitStatusEntry> entries;
    for (const std::string_view line : split_lines(status)) {
        // Two letters of status, a space and at least one letter of a name: " M a.c" gives "M" and
        // "a.c".
        if (line.size() < 4) continue;
        GitStatusEntry& entry =
            entries.emplace_back(std::string(trim(line.substr(3))), std::string(trim(line.substr(0, 2))));
        // The counts are kept by unquoted path, so the printed one is read first. A renamed file
        // keeps its zeros.
        const auto [before, now] = paths_of(entry.path);
        if (const auto found = counts.find(now); found != counts.end() && before == now) {
            entry.additions = found->second.added;
            entry.deletions = found->second.deleted;
        }
    }
    return entries;
}

Result<std::vector<std::string>> git_new_entries(const std::string& folder, std::stop_token stop) {
    const auto listed =
        TRY(run_git_text(folder, {"ls-files", "--others", "--exclude-standard", "-z"}, limit, stop));
    std::vector<std::string> names;
    for (const std::string_view path : split(listed, std::string_view("\0", 1))) {
        // "src/a.c" gives "src/". Without a slash npos + 1 wraps to 0, the name is empty, and the
        // path is taken whole.
        const std::string_view name = path.substr(0, path.find('/') + 1);
        names.emplace_back(name.empty() ? path : name);
    }
    // unique() only drops equal neighbours, so the sorting comes first.
    std::ranges::sort(names);
    names.erase(std::ranges::unique(names).begin(), names.end());
    std::erase(names, "");
    return names;
}

Result<std::string> git_diff_file(const std::string& folder, const std::string& file, std::stop_token stop) {
    // Listed paths count from the repository's top, so git has to run there and not in `folder`.
    const fs::path top = top_folder(folder, stop).value_or(folder);
    const auto [before, now] = paths_of(file);
    // Git sees a rename only when it is given both names.
    const auto changes = TRY(run_git(top, {"diff", "HEAD", "--", before, now}, limit, stop));
    TRY(check_whole_answer(changes));
    // Nothing changed, or no commit to compare with: both lead on to showing the whole file as
    // added.
    if (changes.succeeded() && !is_blank(changes.output.head))
        return text_in_diff(changes.output.head, top / now);

    std::error_code unknown;
    if (fs::is_other(fs::symlink_status(top / now, unknown))) return ""; // a pipe would never end
    // To git a lone hyphen is its standard input, wherever it stands.
    const auto whole =
        TRY(run_git(top, {"diff", "--no-index", "--", "/dev/null", now == "-" ? "./-" : now}, limit, stop));
    // With --no-index git exits with 1 when it finds a difference, so the exit code is not taken
    // for a failure.
    TRY(check_whole_answer(whole));
    return text_in_diff(whole.output.head, top / now);
}

Result<GitFileVersions> git_file_versions(const std::string& folder, const std::string& file,
                                          std::stop_token stop) {
    constexpr std::size_t largest = 5 * 1024 * 1024;
    const auto [before, now] = paths_of(file);
    const fs::path top = TRY(top_folder(folder, stop)), path = top / now;

    std::optional<std::string> head, working;
    // The last commit knows a renamed file by its old name. For a new file this fails, and `head`
    // stays empty.
    if (auto shown = run_git(top, {"cat-file", "blob", "HEAD:" + before}, limit, stop);
        shown && shown->succeeded())
        head = std::move(shown->output.head);
    // One byte above the limit is enough to tell that a file is too large, without reading all of
    // it.
    if (auto read = read_file(path, largest + 1)) working = std::move(*read);
    if ((head && head->size() > largest) || (working && working->size() > largest))
        return fail("This file is too large to compare here (over 5 MB).");

    // One binary side makes both binary, so that no text is compared with a version left out.
    const bool binary = looks_binary(head) || looks_binary(working);
    return GitFileVersions{normalize_crlf(head, binary), normalize_crlf(working, binary),
                           to_valid_utf8(path.string()), binary};
}

} // namespace zizo
