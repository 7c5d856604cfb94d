#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/state/file_history.h"

namespace zizo {

// `undo_edit`. It leaves alone what the user's rules deny, and the rules themselves.
void add_undo_tool(ToolSet& tools, FileHistory& history, const GuardSettings& settings);

} // namespace zizo
