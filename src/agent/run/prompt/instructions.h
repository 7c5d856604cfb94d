#pragma once

#include "agent/safety/guard_settings.h"
#include "base/clock.h"

#include <string>

// The fixed texts of a run's prompt.
namespace zizo {

std::string base_system_instruction(bool autonomous);
// What machine this is, as it is now.
std::string environment_block(const GuardSettings& settings, Clock& clock = system_clock());

} // namespace zizo
