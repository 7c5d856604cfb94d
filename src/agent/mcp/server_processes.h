#pragma once

#include "agent/mcp/server_config.h"
#include "base/process.h"
#include "base/process_tree.h"

#include <optional>

namespace zizo {

// By this the processes of a tool server are found, and all that it starts.
Environment environment_of_server(const McpServerConfig& config);
// None: it has none, or another run has the same server, and nobody can tell whose is whose.
std::optional<RunningTree> processes_of_server(const McpServerConfig& config);

} // namespace zizo
