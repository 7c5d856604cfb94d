#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/tool.h"
#include "platform/desktop_windows.h"

#include <functional>
#include <vector>

namespace zizo {

// run_command: runs a command line to its end, or leaves it running for the user and names its log file. What
// keeps running and is to be followed is started with job_start.
// One that only waits for an application's window is left running as soon as that is open, and any other that
// shows a window by the end of its time.
using OpenWindows = std::function<std::vector<DesktopWindow>()>;
void add_command_tool(ToolSet& tools, const GuardSettings& settings, OpenWindows open_windows = {});

} // namespace zizo
