#pragma once

#include "agent/safety/confirmations.h"
#include "base/clock.h"

namespace zizo {

// `wait` and `request_confirmation`.
void add_pause_tools(ToolSet& tools, Confirmations& confirmations, Clock& clock = system_clock());

} // namespace zizo
