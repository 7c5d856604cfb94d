#pragma once

#include "agent/skills/skills.h"
#include "agent/tool.h"

namespace zizo {

// `create_skill` and `use_skill`.
void add_skill_tools(ToolSet& tools, const Skills& skills);

} // namespace zizo
