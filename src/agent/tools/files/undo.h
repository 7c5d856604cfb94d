#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/state/file_history.h"

namespace zizo {

// `undo_edit`. It leaves alone what the user's rules deny, and the rules themselves.
void add_undo_tool(ToolSet& tools, FileHistory& history, const GuardSettings& settings);

// For a tool that only finds out which file it will write. What comes back is for the model: why this cannot
// be undone.
std::optional<std::string> copy_for_undo(FileHistory& history, const ToolCallContext& context,
                                         std::string_view tool, const fs::path& path);

} // namespace zizo
