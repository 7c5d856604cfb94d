/*
 * Reads a repository's branch, unfinished operation, stashes and length of history straight from
 * the files in its git folder, and runs git only to list the files in conflict.
 * state_of_repository() takes such a snapshot and carries the conflicts over from an earlier one
 * while the index is the same. commits_since() then reads the log of HEAD from the length that a
 * snapshot noted, which relies on the log growing only at its end.
 */
#include "workspace/git/repository_state.h"

#include "base/files.h"
#include "base/text.h"
#include "workspace/git/git.h"

#include <algorithm>

namespace zizo {

namespace {

// A file that isn't there reads as empty, which the functions below take for "no such sign".
std::string text_in(const fs::path& file) { return std::string(trim(read_file(file).value_or(""))); }

// A worktree's and a submodule's ".git" is a file that names the folder.
fs::path folder_of_git(const fs::path& repository) {
    constexpr std::string_view names_folder = "gitdir: ";
    const fs::path own = repository / ".git";
    std::error_code unknown;
    if (fs::is_directory(own, unknown)) return own;
    const std::string text = text_in(own);
    // A relative name counts from the repository; an absolute one replaces it when the two are
    // joined.
    return text.starts_with(names_folder) ? repository / text.substr(names_folder.size()) : fs::path();
}

std::string branch_in(const fs::path& file) {
    constexpr std::string_view branches = "refs/heads/";
    const std::string text = text_in(file);
    // HEAD has "ref: " in front and a rebase's head-name has not; both give "a/b" for
    // refs/heads/a/b. A bare hash gives nothing.
    const std::size_t name = text.find(branches);
    return name == std::string::npos ? "" : text.substr(name + branches.size());
}

std::string under_way(const fs::path& git) {
    // The order matters: "git am" works in rebase-apply too, and only the file "applying" tells it
    // from a rebase.
    constexpr std::pair<std::string_view, std::string_view> signs[] = {
        {"rebase-merge", "rebase"}, {"rebase-apply/applying", "am"},     {"rebase-apply", "rebase"},
        {"MERGE_HEAD", "merge"},    {"CHERRY_PICK_HEAD", "cherry-pick"}, {"REVERT_HEAD", "revert"},
        {"BISECT_LOG", "bisect"}};
    for (const auto& [sign, command] : signs)
        if (is_there(git / sign)) return std::string(command);
    // Between two commits of several.
    const std::string next = text_in(git / "sequencer/todo");
    return next.empty() ? "" : next.starts_with("revert") ? "revert" : "cherry-pick";
}

// A rebase and a bisection work on no branch, and note where they have begun.
std::string branch_of(const fs::path& git) {
    for (const char* file : {"HEAD", "rebase-merge/head-name", "rebase-apply/head-name"})
        if (std::string branch = branch_in(git / file); !branch.empty()) return branch;
    // This may also be a hash, so it counts only if a branch of that name is there.
    const std::string begun_at = text_in(git / "BISECT_START");
    return is_there(git / "BISECT_LOG") && is_there(git / "refs/heads" / begun_at) ? begun_at : "";
}

std::set<std::string> stashed(const fs::path& git) {
    // In a worktree "commondir" leads to the folder that all share, where the stashes are.
    // Elsewhere `shared` is empty and the path stays within `git`.
    const std::string shared = text_in(git / "commondir"), log = text_in(git / shared / "logs/refs/stash");
    std::set<std::string> commits;
    for (const std::string_view line : split_lines(log))
        if (const auto words = split_words(line); words.size() > 1) commits.emplace(words[1]);
    return commits;
}

// A stash that meets a conflict leaves no other sign.
std::set<std::string> torn_files(const fs::path& repository) {
    // An entry is mode, hash and stage, then a tab and the name. A file has up to three stages,
    // which the set makes one.
    const auto unmerged = run_git(repository, {"ls-files", "--unmerged", "-z"}, 5s, {});
    std::set<std::string> files;
    if (unmerged && unmerged->succeeded())
        for (const std::string_view entry : split(unmerged->output.head, std::string_view("\0", 1)))
            if (const std::size_t name = entry.find('\t'); name != entry.npos)
                files.emplace(entry.substr(name + 1));
    return files;
}

} // namespace

std::optional<RepositoryState> state_of_repository(const fs::path& folder, const RepositoryState* before) {
    const fs::path git = folder_of_git(folder);
    if (!is_there(git / "HEAD")) return std::nullopt;
    RepositoryState state{.branch = branch_of(git),
                          .under_way = under_way(git),
                          .stashed = stashed(git),
                          .index = identity_of(git / "index", LastLink::is_followed),
                          .history = identity_of(git / "logs/HEAD", LastLink::is_followed).size};
    // The index was identified before git is asked, so a change in between shows at the next look.
    state.torn = before && before->index == state.index ? before->torn : torn_files(folder);
    return state;
}

std::vector<std::string> commits_since(const fs::path& folder, const RepositoryState& before) {
    const fs::path log = folder_of_git(folder) / "logs/HEAD";
    std::vector<std::string> commits;
    // A log that hasn't grown, or was cut shorter, has nothing to tell.
    if (identity_of(log, LastLink::is_followed).size <= before.history) return commits;
    const std::string moves = read_file(log).value_or("");
    // The log may have shrunk since its size was taken, hence the bound.
    for (const std::string_view move :
         split_lines(std::string_view(moves).substr(std::min<std::size_t>(moves.size(), before.history))))
        if (const auto words = split_words(move); words.size() > 1 && move.contains("\tcommit"))
            commits.emplace_back(words[1]);
    return commits;
}

} // namespace zizo
