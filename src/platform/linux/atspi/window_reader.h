#pragma once

#include "platform/linux/atspi/program_window.h"

#include <vector>

namespace zizo {

// The elements of a window that a question is after. `program` is the way to the window's program, `bus` that
// to all others: the same, or a longer one.
std::vector<AccessibleNode> read_elements(BusConversation& bus, BusConversation& program,
                                          const ProgramWindow& window,
                                          const Accessibility::Question& question);

} // namespace zizo
