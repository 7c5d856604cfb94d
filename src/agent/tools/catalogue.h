#pragma once

#include "agent/tools/tool.h"
#include "base/json.h"

#include <string_view>

namespace zizo {

// What a model is told of the built-in tools: a list of {name, description, parameters}, in its fixed order.
// Only of tools in the set, and of `update_plan`, which a run answers itself. catalogue.json has the texts;
// those that would be untrue on this desktop go through platform/wording.
Json builtin_tool_declarations(const ToolSet& tools);

// Whether it is one of them, offered or not: a guard rule can name it, and a run leaves it out where the task
// does not need it. A skill's tools are none, but for the one that makes skills.
bool is_built_in_tool(std::string_view tool);

// The JSON type that a built-in tool's argument is declared with, like "integer"; empty when there is none.
std::string_view tool_param_type(std::string_view tool, std::string_view argument);

} // namespace zizo
