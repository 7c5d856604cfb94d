#pragma once

#include "agent/run/run_services.h"

namespace zizo {

// spawn_agents: a run hands independent pieces of its job to runs of their own, up to four at once, and gets
// back a short report from each. They see nothing of it but their task, ask nobody and touch no mouse.
void add_sub_agent_tool(ToolSet& tools, const RunServices& services);

} // namespace zizo
