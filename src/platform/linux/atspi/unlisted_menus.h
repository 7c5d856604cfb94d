#pragma once

#include "platform/linux/atspi/accessibility_bus.h"

#include <span>
#include <vector>

namespace zizo {

// Qt lists its context menus nowhere. But it numbers its elements in the order in which it first tells of
// them, so an open one has a number near those that are known. The menu comes before its open submenus.
std::vector<ElementReference> unlisted_menus(BusConversation& program,
                                             std::span<const ElementReference> known);

} // namespace zizo
