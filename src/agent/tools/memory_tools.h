#pragma once

#include "agent/state/memory.h"
#include "agent/tool.h"

namespace zizo {

// remember, recall and forget.
void add_memory_tools(ToolSet& tools, AgentMemory& memory, const RunFiles& files);

} // namespace zizo
