#pragma once

#include "agent/tool.h"

namespace zizo {

// inspect_workspace: what a project folder holds, how its commands are run, what git says of it, and which
// developer tools are installed.
void add_workspace_tool(ToolSet& tools);

} // namespace zizo
