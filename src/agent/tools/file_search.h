#pragma once

#include "agent/tools/tool.h"

namespace zizo {

// find_files (by name) and search_in_files (by content).
void add_file_search_tools(ToolSet& tools);

} // namespace zizo
