#pragma once

#include "platform/linux/atspi/accessibility_bus.h"

#include <span>
#include <string>
#include <vector>

namespace zizo {

// What can be read in each of these elements, in the order of the tree, without the texts of its controls.
// Nothing for one that holds much: it is no row.
std::vector<std::vector<std::string>> texts_inside(BusConversation& bus,
                                                   std::span<const ElementReference> elements);

} // namespace zizo
