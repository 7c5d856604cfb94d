#pragma once

#include "agent/tool.h"

namespace zizo {

// read_file, write_file, edit_file, delete_file and list_directory. A changed file stays the one that it
// is, no kill leaves half of it, and its syntax is checked (diagnostics.h). Who calls them asks
// agent/state/file_history.h for a copy before.
void add_file_tools(ToolSet& tools);

} // namespace zizo
