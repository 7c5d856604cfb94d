#pragma once

#include "agent/tool.h"

namespace zizo {

// `create_document`: a Word file from Markdown.
void add_document_tool(ToolSet& tools);

} // namespace zizo
