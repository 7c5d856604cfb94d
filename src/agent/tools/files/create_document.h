#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/tool.h"

namespace zizo {

// `create_document`: a Word file from Markdown.
void add_document_tool(ToolSet& tools, const GuardSettings& settings);

} // namespace zizo
