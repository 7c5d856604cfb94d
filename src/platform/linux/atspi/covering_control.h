#pragma once

#include "platform/linux/atspi/program_window.h"

#include <optional>

namespace zizo {

// The other control that would get a click at a point of the element. None: the element itself does, what it
// is made of or lies in, or its label; also when the program doesn't tell.
std::optional<AccessibleNode> covering_control(BusConversation& bus, const ProgramWindow& window,
                                               const AccessibleNode& element, Point point);

} // namespace zizo
