/*
 * Makes up for a `git stash pop` that a command line didn't get to. Before the run the constructor
 * keeps that pop and the commit then at the top of the stash; afterwards bring_back() compares it
 * with the top now and runs the pop only for an entry that is new.
 */
#include "agent/tools/commands/stashed_work.h"

#include "workspace/git/git.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds patience = 2s;

bool is_stash(const PlainCommand& command) {
    return command.program == "git" && !command.folder_is_unseen && !command.arguments.empty() &&
           command.arguments[0] == "stash";
}

bool puts_aside(const PlainCommand& command) {
    static constexpr std::string_view others[] = {"list",  "show",   "pop",    "apply", "drop",
                                                  "clear", "branch", "create", "store"};
    return is_stash(command) && !command.has_argument(others);
}

bool pops(const PlainCommand& command) {
    return is_stash(command) && command.arguments.size() > 1 && command.arguments[1] == "pop";
}

std::string commit_called(const fs::path& folder, const char* name) {
    return run_git_text(folder, {"rev-parse", "--quiet", "--verify", name}, patience, {}).value_or("");
}

} // namespace

StashedWork::StashedWork(const CommandRequest& request) {
    if (!request.command.contains("stash")) return;
    const auto commands = read_command_line(request.command, request.folder).commands;
    const auto first = std::ranges::find_if(commands, puts_aside);
    const auto pop = std::ranges::find_if(commands, pops);
    // Without a stashing command `first` is the end, so this returns then too.
    if (pop == commands.end() || pop < first) return;
    pop_ = *pop;
    before_ = newest();
}

std::string StashedWork::newest() const { return commit_called(pop_->folder, "refs/stash"); }

void StashedWork::bring_back(Json& result) const {
    if (!pop_) return;
    const std::string now = newest();
    // An unchanged top means that the line's own pop has run or nothing was stashed. A pop now
    // would take an older entry that isn't the line's.
    if (now.empty() || now == before_) return;
    // Elsewhere in the history it would be mixed with what it doesn't belong to.
    if (commit_called(pop_->folder, "HEAD") != commit_called(pop_->folder, "refs/stash^1")) return;
    ProcessSpec pop{.arguments = pop_->arguments, .folder = pop_->folder};
    pop.arguments.insert(pop.arguments.begin(), "git");
    const auto popped = run_process(pop, {.limit = 10s});
    if (popped && popped->succeeded())
        result["stash_note"] = "The command ended before its `git stash pop`. That was made up for: the "
                               "uncommitted changes are back, and nothing of them is left in the stash.";
}

} // namespace zizo
