#include "agent/safety/commands/work_in_git.h"

#include "base/file_names.h"
#include "base/text.h"
#include "workspace/git/git.h"

#include <algorithm>
#include <optional>
#include <ranges>
#include <set>

namespace zizo {

namespace {

using Words = std::vector<std::string>;

// None: it can't tell.
std::optional<std::string> told_by_git(const PlainCommand& git, Words question) {
    if (git.folder_is_unseen) return std::nullopt;
    auto answer = run_git_text(git.folder, std::move(question), 2s, {});
    return answer ? std::optional(std::move(*answer)) : std::nullopt;
}

// No files: all that git knows. What it has written for a conflict is nobody's work.
bool hold_uncommitted_work(const PlainCommand& git, const Words& files) {
    const auto ask = [&](Words question) {
        question.emplace_back("--");
        question.insert(question.end(), files.begin(), files.end());
        return told_by_git(git, std::move(question));
    };
    const auto changed =
        ask({"status", "--porcelain", files.empty() ? "--untracked-files=no" : "--untracked-files=normal"});
    if (!changed) return true;
    const auto is_only_gone = [](std::string_view line) { return line.starts_with(" D "); };
    if (std::ranges::all_of(split_lines(*changed), is_only_gone)) return false; // it comes back
    if (changed->contains("?? ")) return true;
    const auto by_the_user = ask({"diff", "--numstat", "AUTO_MERGE"});
    return !by_the_user || !by_the_user->empty();
}

// Between two commits, or between one and what lies there.
std::optional<std::set<std::string>> different_files(const PlainCommand& git, Words commits) {
    commits.insert(commits.begin(), {"diff", "--no-renames", "--numstat"});
    commits.emplace_back("--");
    const auto told = told_by_git(git, std::move(commits));
    if (!told) return std::nullopt;
    std::set<std::string> files;
    for (const std::string_view line : split_lines(*told))
        files.emplace(line.substr(line.rfind('\t') + 1));
    return files;
}

// Whether all that a commit has changed since another is elsewhere too: no file of these is different there.
bool is_also_elsewhere(const PlainCommand& git, const Words& since_and_commit,
                       const Words& commit_and_there) {
    const auto changed = different_files(git, since_and_commit),
               different = different_files(git, commit_and_there);
    return changed && different &&
           std::ranges::none_of(*changed, [&](const std::string& file) { return different->contains(file); });
}

// A branch that was merged as one new commit is in that.
bool drops_commits_of(const PlainCommand& git, const Words& branches, const std::string& stays) {
    Words question = {"rev-list", "--max-count=1"};
    question.insert(question.end(), branches.begin(), branches.end());
    question.insert(question.end(), {"--not", stays});
    for (const std::string& branch : branches) {
        const auto name = told_by_git(git, {"rev-parse", "--abbrev-ref", branch}); // of "HEAD"
        question.push_back("--exclude=" + std::string(trim(name.value_or(branch))));
    }
    question.insert(question.end(), {"--branches", "--remotes", "--tags"});
    const auto only_there = told_by_git(git, std::move(question));
    const auto is_merged = [&](const std::string& branch) {
        const auto parting = told_by_git(git, {"merge-base", branch, stays});
        return parting && is_also_elsewhere(git, {std::string(trim(*parting)), branch}, {branch, stays});
    };
    return !only_there || (!only_there->empty() && !std::ranges::all_of(branches, is_merged));
}

} // namespace

bool takes_uncommitted_work(const PlainCommand& git) {
    Words files = git.operands();
    files.erase(files.begin());
    const auto is_unseen = [](const std::string& file) { return file.find_first_of("$`") != file.npos; };
    return files.empty() || std::ranges::any_of(files, is_unseen) || hold_uncommitted_work(git, files);
}

bool takes_all_uncommitted_work(const PlainCommand& git) {
    if (hold_uncommitted_work(git, {})) return true;
    const Words words = git.operands();
    const std::string there = words.size() > 1 ? words[1] : "HEAD";
    // What the other commit has, and git doesn't know here, may lie there all the same.
    const auto missing =
        told_by_git(git, {"diff", "--no-renames", "--name-only", "--diff-filter=D", "-z", there, "--"});
    const fs::path repository = repository_around(git.folder / "");
    return !missing || std::ranges::any_of(split(*missing, std::string_view("\0", 1)), [&](auto file) {
        return !file.empty() && name_is_taken(repository / file);
    });
}

bool takes_work_from_worktree(const PlainCommand& git) {
    PlainCommand there = git;
    there.folder = path_in(git.folder, git.operands().back());
    return hold_uncommitted_work(there, {"."});
}

bool takes_stashed_work(const PlainCommand& git) {
    const Words words = git.operands();
    const std::string stash = words.size() > 2 ? words[2] : "stash@{0}";
    const auto has_new_files = [&] { return told_by_git(git, {"rev-parse", "--verify", stash + "^3"}); };
    return words.size() < 2 || words[1] != "drop" || has_new_files() ||
           !is_also_elsewhere(git, {stash + "^1", stash}, {stash});
}

bool drops_commits(const CommandLine& line) {
    std::string branch = "HEAD"; // on which the line is by then
    bool has_popped = false;     // what lay in the stash, and would be lost with the rest
    return std::ranges::any_of(line.commands, [&](const PlainCommand& git) {
        const Words words = git.program == "git" ? git.operands() : Words();
        if (words.empty()) return false;
        if (is_listed(words[0], "checkout switch")) branch = words.size() == 2 ? words[1] : "";
        if (words[0] == "stash") has_popped |= git.has_argument("pop");
        if (words[0] == "reset" && git.has_switch("", "--hard"))
            return has_popped || (words.size() > 1 && drops_commits_of(git, {branch}, words[1]));
        return words[0] == "branch" && git.has_switch("Df", "--force") &&
               (words.size() == 1 || drops_commits_of(git, {words.begin() + 1, words.end()}, branch));
    });
}

} // namespace zizo
