#pragma once

#include "agent/tool.h"
#include "models/own/own_model.h"

namespace zizo {

// ask_research_model: one question to the user's own model. Offered while he allows it.
void add_research_model_tool(ToolSet& tools, OwnModel& model, Events& events);

} // namespace zizo
