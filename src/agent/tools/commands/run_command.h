#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/tool.h"

#include <functional>
#include <set>

namespace zizo {

// run_command: runs a command line to its end, or leaves it running for the user and names its log file. What
// keeps running and is to be followed is started with job_start.
// One that shows a window by the end of its time is left running, too.
using ProcessesWithWindows = std::function<std::set<pid_t>()>;
void add_command_tool(ToolSet& tools, const GuardSettings& settings, ProcessesWithWindows with_windows = {});

} // namespace zizo
