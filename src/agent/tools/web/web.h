#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/tool.h"
#include "base/clock.h"
#include "platform/events.h"

namespace zizo {

// web_search, web_fetch, web_search_many, web_fetch_many and watch_video: the web as the backend sees it.
void add_web_tools(ToolSet& tools, const GuardSettings& settings, Events& events,
                   Clock& clock = system_clock());

} // namespace zizo
