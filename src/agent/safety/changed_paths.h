#pragma once

#include "agent/changed_path.h"
#include "agent/safety/commands/command_line.h"
#include "agent/tool.h"

#include <optional>
#include <string>
#include <vector>

namespace zizo {

// Which files and folders a call replaces, changes, moves or deletes, as far as that can be read: from the
// tool's record, or from its command line. None twice.
const std::vector<ChangedPath>& paths_changed_by(const ToolCall& call);

// What `mv`, `cp` and the like do.
struct Transfer {
    std::vector<std::string> files;
    std::string target;   // the new name, or the folder that takes them
    bool replaces = true; // what has the new name already
};
std::optional<Transfer> read_transfer(const PlainCommand& command);

} // namespace zizo
