/*
 * Asks git whether restore or checkout would destroy work that is in no commit, for the paths
 * behind the verb. What can't be found out counts as work to lose.
 */
#include "agent/safety/commands/work_in_git.h"

#include "base/file_names.h"
#include "base/text.h"
#include "workspace/git/git.h"

#include <algorithm>

namespace zizo {

namespace {

using Words = std::vector<std::string>;

// It may have files that git ignores here by now.
bool names_commit(const PlainCommand& git, const std::string& first_operand) {
    // In "git checkout HEAD~1 -- a" the first operand stands before "--" and is no file here, so
    // it names a commit.
    const auto dashes = std::ranges::find(git.arguments, "--");
    return git.has_switch("s") || git.has_argument("--source…") ||
           (git.has_argument("checkout") && !name_is_taken(path_in(git.folder, first_operand)) &&
            std::find(git.arguments.begin(), dashes, first_operand) != dashes);
}

} // namespace

bool takes_uncommitted_work(const PlainCommand& git) {
    Words files = git.operands();
    // The verb is the first operand, so the command must have one.
    files.erase(files.begin());
    const auto is_unseen = [](const std::string& file) { return file.find_first_of("$`") != file.npos; };
    if (git.folder_is_unseen || files.empty() || std::ranges::any_of(files, is_unseen)) return true;
    const auto ask = [&](Words question) {
        question.emplace_back("--");
        question.insert(question.end(), files.begin(), files.end());
        return run_git_text(git.folder, std::move(question), 2s, {}, GitPaths::may_be_patterns);
    };
    const auto changed = ask({"status", "--porcelain", "--untracked-files=normal",
                              names_commit(git, files.front()) ? "--ignored" : "--ignored=no"});
    if (!changed) return true;
    // This status means gone from the work tree but still in the index.
    const auto is_only_gone = [](std::string_view line) { return line.starts_with(" D "); };
    if (std::ranges::all_of(split_lines(*changed), is_only_gone)) return false; // it comes back
    if (changed->contains("?? ") || changed->contains("!! ")) return true;
    // What git has written for a conflict is nobody's work.
    const auto by_the_user = ask({"diff", "--numstat", "AUTO_MERGE"});
    // AUTO_MERGE is the tree that git wrote with its conflict marks. Where it does not exist, the
    // question fails, and that counts as work.
    return !by_the_user || !by_the_user->empty();
}

} // namespace zizo
