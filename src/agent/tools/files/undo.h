#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/state/file_history.h"
#include "agent/state/past_tasks.h"

namespace zizo {

// `undo_edit`. It leaves alone what the user's rules deny, and the rules themselves.
void add_undo_tool(ToolSet& tools, FileHistory& history, const PastTasks& past_tasks,
                   const GuardSettings& settings);

} // namespace zizo
