#pragma once

#include "agent/tools/tool.h"
#include "base/result.h"

#include <functional>
#include <string>

namespace zizo {

// Who opens things on this desktop (platform/external_programs.h).
struct ProgramOpener {
    std::function<Result<>(const std::string& address_or_path)> open;
    std::function<Result<>(const std::string& application, const std::string& address_or_path)> open_with;
};

// open_url and open_app: addresses, files, folders and installed applications, and never a command.
void add_open_tools(ToolSet& tools, ProgramOpener opener);

} // namespace zizo
