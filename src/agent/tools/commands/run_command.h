#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/tool.h"

namespace zizo {

// run_command: runs a command line to its end, or leaves it running for the user and names its log file. What
// keeps running and is to be followed is started with job_start.
void add_command_tool(ToolSet& tools, const GuardSettings& settings);

} // namespace zizo
