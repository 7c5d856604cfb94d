// The visible part of long tables and lists in AT-SPI.
#include "platform/linux/atspi/visible_members.h"

#include "platform/linux/atspi/accessible_answers.h"

#include <algorithm>
#include <functional>

namespace zizo {

namespace {

Rect member_at(BusConversation& bus, const ElementReference& table, Point point) {
    Rect box;
    ask_child_at(bus, table, point, [&](const std::optional<ElementReference>& member) {
        if (!member) return;
        bus.ask(
            *member, bus_interface::component, "GetExtents",
            [&box](DBusMessage* answer) { box = box_in(answer); }, on_screen);
    });
    // Waits for the member and then its box, as both handlers refer to locals of this function.
    // Without a member the box stays as it began.
    bus.finish();
    return box;
}

// A place in each row, or in each column. `end_of` tells where the one at a place ends.
std::vector<std::int32_t> places_between(std::int32_t first, std::int64_t end,
                                         const std::function<std::int64_t(std::int32_t)>& end_of) {
    constexpr std::int32_t past_the_line = 2, past_a_gap = 8;
    std::vector<std::int32_t> places;
    for (std::int64_t place = first + past_the_line; place < end;) {
        const std::int64_t next = end_of(std::int32_t(place));
        // A member that ends at or before the place asked for would lead backwards or nowhere, so
        // it is treated like a gap and gives no place.
        if (next > place) places.push_back(std::int32_t(place));
        place = next > place ? next + past_the_line : place + past_a_gap;
    }
    return places;
}

} // namespace

std::vector<ElementReference> visible_members(BusConversation& bus, const ElementReference& table,
                                              Rect area) {
    constexpr std::size_t most = 2000;
    if (area.empty()) return {};
    const std::int32_t middle = area.x + area.width / 2;
    // Rows are found down the middle of the area, and columns then along the middle row. This
    // takes one probe for each row and column instead of one for each cell.
    auto rows = places_between(area.y, area.bottom(), [&](std::int32_t y) {
        return member_at(bus, table, {middle, y}).bottom();
    });
    // The middle row is looked up by index next, which needs at least one.
    if (rows.empty()) return {};
    const auto columns = places_between(area.x, area.right(), [&](std::int32_t x) {
        return member_at(bus, table, {x, rows[rows.size() / 2]}).right();
    });
    // Limits the crossings to `most`: 50 columns leave room for 40 rows, and the lower ones are
    // dropped. More than 2000 columns leave no row at all.
    rows.resize(std::min(rows.size(), most / std::max<std::size_t>(columns.size(), 1)));

    std::vector<ElementReference> members;
    for (const std::int32_t y : rows)
        for (const std::int32_t x : columns)
            ask_child_at(bus, table, {x, y}, [&members](std::optional<ElementReference> member) {
                if (member) members.push_back(std::move(*member));
            });
    // The handlers add to the local `members`, so it is complete only after this.
    bus.finish();
    return members;
}

} // namespace zizo
