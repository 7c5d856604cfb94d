#pragma once

#include "agent/tool.h"
#include "link/delegations.h"

namespace zizo {

// delegate_to_browser, check_browser_task
void add_browser_tools(ToolSet& tools, Delegations& delegations);

} // namespace zizo
