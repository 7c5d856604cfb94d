#pragma once

#include "agent/tool.h"
#include "base/clock.h"
#include "base/result.h"
#include "desktop/agent_window.h"
#include "platform/external_programs.h"

#include <functional>
#include <string>

namespace zizo {

// Who opens things on this desktop (platform/external_programs.h).
struct ProgramOpener {
    std::function<Result<Opened>(const std::string& address_or_path, std::stop_token stop)> open;
    std::function<Result<>(const std::string& application, const std::string& address_or_path)> open_with;
};

// open_url and open_app: addresses, files, folders and installed applications, and never a command. What
// opens comes to the front.
void add_open_tools(ToolSet& tools, ProgramOpener opener, DesktopWindows& windows,
                    Clock& clock = system_clock());

} // namespace zizo
