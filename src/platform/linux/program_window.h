#pragma once

#include "platform/accessibility.h"
#include "platform/linux/accessibility_bus.h"

#include <optional>
#include <string>
#include <vector>

namespace zizo {

// A top-level window as its program describes it.
struct ProgramWindow {
    ElementReference reference;
    std::string name;
    Rect box;
    Point shift;                    // from the places that the program tells to those on the screen
    bool tells_all_at_once = false; // others may crash when asked for all properties
};

// None: the program says nothing about itself.
Result<std::optional<ProgramWindow>> find_program_window(BusConversation& bus, DesktopWindows& windows,
                                                         WindowId id);

// `program` is the way to the window's program, `bus` that to all others: the same, or a longer one.
std::vector<AccessibleNode> read_elements(BusConversation& bus, BusConversation& program,
                                          const ProgramWindow& window,
                                          const Accessibility::Question& question);

} // namespace zizo
