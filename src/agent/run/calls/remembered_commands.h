#pragma once

#include "agent/tool.h"

#include <optional>
#include <string>

namespace zizo {

class AgentMemory;

// Keeps what a command of a project taught: that it builds, tests or starts it, how long it takes, what shows
// that it is ready. The next run there starts from that.
void auto_remember_command(AgentMemory& memory, const std::optional<std::string>& project_folder,
                           const ToolCall& call, const Json& result);

} // namespace zizo
