/*
 * Finds out whether a `git commit` in a command also took files that the task had no hand in. The
 * constructor notes the repository and its HEAD, so it has to run before the command; call_ended()
 * compares HEAD afterwards and checks the names in the new commit against what the task has made
 * or changed. Without a commit in the line, a repository or a readable HEAD, before_ stays empty
 * and call_ended() does nothing.
 */
#include "agent/run/calls/commit_watch.h"

#include "agent/run/prompt/notes.h"
#include "agent/safety/call_subjects.h"
#include "agent/safety/commands/command_line.h"
#include "agent/state/file_history.h"
#include "agent/state/known_files.h"
#include "agent/state/past_tasks.h"
#include "agent/state/paths.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "workspace/git/git.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace fs = std::filesystem;

namespace {

constexpr Milliseconds patience = 2s;

bool commits(const PlainCommand& command) {
    return command.program == "git" && !command.folder_is_unseen && !command.arguments.empty() &&
           command.arguments[0] == "commit";
}

} // namespace

CommitWatch::CommitWatch(const RunServices& services, const ToolCallContext& context, const ToolCall& call,
                         const fs::path& folder)
    : services_(services), task_(context.mandate->id) {
    if (!runs_commands(call) || !call.subject().contains("commit")) return;
    const auto commands = read_command_line(call.subject(), folder).commands;
    const auto commit = std::ranges::find_if(commands, commits);
    if (commit == commands.end()) return;
    repository_ = repository_around(commit->folder / "");
    if (!repository_.empty()) before_ = newest_commit();
}

std::string CommitWatch::newest_commit() const {
    return run_git_text(repository_, {"rev-parse", "HEAD"}, patience, {}).value_or("");
}

// The second form stands for a file that has got another name: an entry "/p/a.txt (now /p/b.txt)"
// also covers /p/b.txt.
bool CommitWatch::is_of_a_task(const fs::path& file, const std::vector<std::string>& changed) const {
    return services_.known_files.has_made(task_, file) ||
           std::ranges::any_of(changed, [&](const std::string& path) {
               return path_within_dir(file, path) || path.ends_with("(now " + file.string() + ")");
           });
}

// Where all of it is the user's, he has asked for just that.
void CommitWatch::call_ended(ToolOutcome& outcome) const {
    if (before_.empty() || newest_commit() == before_) return;
    const auto names = run_git_text(
        repository_, {"diff-tree", "--no-commit-id", "--name-only", "-r", "-z", "HEAD"}, patience, {});
    if (!names) return;
    const auto changed = services_.file_history.changed_files(services_.past_tasks.in_conversation_of(task_));
    std::vector<std::string> users;
    std::size_t all = 0;
    // `-z` ends names with a NUL, so blanks in them do no harm. The length 1 is needed: a plain
    // "\0" would make an empty view.
    for (const std::string_view name : split(*names, std::string_view("\0", 1))) {
        if (name.empty()) continue;
        ++all;
        if (!is_of_a_task(repository_ / name, changed)) users.emplace_back(on_one_line(name));
    }
    // With 2 of 5 names foreign to the task there is a note, with 0 or 5 there is none.
    if (!users.empty() && users.size() < all)
        outcome.data["also_committed"] =
            fmt::format(notes::also_committed, truncate_ellipsis(join(users, ", "), 1000));
}

} // namespace zizo
