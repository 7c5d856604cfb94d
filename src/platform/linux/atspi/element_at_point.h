#pragma once

#include "platform/accessibility.h"
#include "platform/linux/atspi/program_window.h"

#include <optional>

namespace zizo {

// Asks for the innermost element of a window at a point of the screen. `element` is filled in while the
// conversation is finished, and has to last as long.
void ask_element_at(BusConversation& bus, const ProgramWindow& window, Point point,
                    AccessibleElement& element);

// The other control that would get a click at a point of the element. None: the element itself does, what it
// is made of or lies in, or its label; also when the program doesn't tell.
std::optional<AccessibleNode> covering_control(BusConversation& bus, const ProgramWindow& window,
                                               const AccessibleNode& element, Point point);

} // namespace zizo
