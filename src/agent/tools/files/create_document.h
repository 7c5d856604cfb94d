#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/state/file_history.h"

namespace zizo {

// `create_document`: a Word file from Markdown.
void add_document_tool(ToolSet& tools, const GuardSettings& settings, FileHistory& history);

} // namespace zizo
