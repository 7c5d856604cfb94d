#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/tool.h"

namespace zizo {

// find_files (by name) and search_in_files (by content). They leave out what the user's rules deny.
void add_file_search_tools(ToolSet& tools, const GuardSettings& settings);

} // namespace zizo
