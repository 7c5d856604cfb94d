#pragma once

#include "agent/safety/commands/command_line.h"

namespace zizo {

// Whether the files and folders that stand behind its verb hold what nobody has committed, and would lose it
// by `git restore` or `git checkout`. Where that can't be told, they do.
bool takes_uncommitted_work(const PlainCommand& git);

} // namespace zizo
