#pragma once

#include "agent/tool.h"
#include "platform/notifications.h"

namespace zizo {

void add_notify_tool(ToolSet& tools, Notifications& notifications);

} // namespace zizo
