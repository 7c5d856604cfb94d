#pragma once

#include "agent/safety/commands/command_line.h"

// What the user would lose of his work when git throws something away. Where that can't be told, he would.
namespace zizo {

bool takes_uncommitted_work(const PlainCommand& git); // from the files and folders behind its verb
// `git reset --hard`, `git switch -f`: all files become as they are in another commit.
bool takes_all_uncommitted_work(const PlainCommand& git);
bool takes_work_from_worktree(const PlainCommand& git); // `git worktree remove`
bool takes_stashed_work(const PlainCommand& git);       // but for what `git stash apply` has brought back

// `git branch -D sale`, `git reset --hard origin/main`: whether commits go to which nothing else leads.
bool drops_commits(const CommandLine& line);

} // namespace zizo
