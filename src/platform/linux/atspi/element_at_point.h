#pragma once

#include "platform/accessibility.h"
#include "platform/linux/atspi/program_window.h"

namespace zizo {

// Asks for the innermost element of a window at a point of the screen. `element` is filled in while the
// conversation is finished, and has to last as long.
void ask_element_at(BusConversation& bus, const ProgramWindow& window, Point point,
                    AccessibleElement& element);

} // namespace zizo
