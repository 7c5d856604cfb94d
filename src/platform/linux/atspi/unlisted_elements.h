#pragma once

#include "platform/linux/atspi/accessibility_bus.h"

#include <map>
#include <span>
#include <vector>

namespace zizo {

// Qt lists its context menus nowhere. But it numbers its elements in the order in which it first tells of
// them, so an open one has a number near those that are known. The menu comes before its open submenus.
std::vector<ElementReference> unlisted_menus(BusConversation& program,
                                             std::span<const ElementReference> known);

// Many a program makes such a menu anew each time, of the same items. They then tell where they were in the
// first one, and only the menu knows where they are: by the program's own coordinates.
std::map<ElementReference, Rect> places_in_menu(BusConversation& program, const ElementReference& menu,
                                                const Rect& told);

// The children of a table or list that are to be seen in an area, row by row. For those that nobody can list:
// a spreadsheet has thousands of millions of cells.
std::vector<ElementReference> visible_members(BusConversation& bus, const ElementReference& table, Rect area);

} // namespace zizo
