#pragma once

#include "agent/mcp/run_state.h"
#include "agent/tool.h"
#include "platform/events.h"

namespace zizo {

// `mcp_search`, for a run that has servers. It connects them, and the run gains those of their tools that
// fit.
void add_mcp_search_tool(ToolSet& tools_of_the_run, McpRunState& servers, Events& events);

} // namespace zizo
