#pragma once

#include "platform/linux/atspi/accessibility_bus.h"

#include <vector>

namespace zizo {

// The children of a table or list that are to be seen in an area, row by row. For those that nobody can list:
// a spreadsheet has thousands of millions of cells.
std::vector<ElementReference> visible_members(BusConversation& bus, const ElementReference& table, Rect area);

} // namespace zizo
