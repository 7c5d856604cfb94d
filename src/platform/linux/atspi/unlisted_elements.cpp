// Finds over AT-SPI what a program lists nowhere.
#include "platform/linux/atspi/unlisted_elements.h"

#include "platform/linux/atspi/accessible_answers.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <functional>

namespace zizo {

using namespace bus_interface;

namespace {

// "/org/a11y/atspi/accessible/2147483655"
std::int64_t number_of(const ElementReference& element) {
    const std::string& path = element.path;
    std::int64_t number = 0;
    // Without a slash, rfind gives npos, and npos + 1 is 0, so the whole path is read. Where no
    // number stands, from_chars leaves the 0.
    std::from_chars(path.data() + path.rfind('/') + 1, path.data() + path.size(), number);
    return number;
}

ElementReference with_number(const ElementReference& element, std::int64_t number) {
    return {element.program, fmt::format("{}/{}", element.path.substr(0, element.path.rfind('/')), number)};
}

Rect member_at(BusConversation& bus, const ElementReference& table, Point point) {
    Rect box;
    ask_child_at(bus, table, point, [&](const std::optional<ElementReference>& member) {
        if (member) bus.ask(*member, component, "GetExtents", into(box, box_in), on_screen);
    });
    // The handlers write into the local box, so their answers must be in before it goes out of
    // scope.
    bus.finish();
    return box;
}

// A place in each row, or in each column. `end_of` tells where the one at a place ends.
std::vector<std::int32_t> places_between(std::int32_t first, std::int64_t end,
                                         const std::function<std::int64_t(std::int32_t)>& end_of) {
    constexpr std::int32_t past_the_line = 2, past_a_gap = 8;
    std::vector<std::int32_t> places;
    // From 100 to 150, with rows that end at 120, 140 and 160, this asks at 102, 122 and 142, and
    // keeps all three. An end that isn't beyond the place counts as a gap and is stepped over, so
    // the loop moves on in either case.
    for (std::int64_t place = first + past_the_line; place < end;) {
        const std::int64_t next = end_of(std::int32_t(place));
        if (next > place) places.push_back(std::int32_t(place));
        place = next > place ? next + past_the_line : place + past_a_gap;
    }
    return places;
}

} // namespace

std::vector<ElementReference> unlisted_menus(BusConversation& program,
                                             std::span<const ElementReference> known) {
    constexpr std::int64_t in_one_go = 100, farthest = 3000;
    std::vector<ElementReference> menus;
    const auto look_at = [&](ElementReference element) {
        // The element is copied into both handlers, as they may run after look_at has returned.
        // Only menus are asked for their state.
        program.ask(element, accessible, "GetRole", [&, element](DBusMessage* answer) {
            if (!answer || control_type_of(role_in(answer)) != ControlType::menu) return;
            program.ask(element, accessible, "GetState", [&menus, element](DBusMessage* answer) {
                if (has(states_in(answer), ElementState::showing)) menus.push_back(element);
            });
        });
    };
    const ElementReference& newest = *std::ranges::max_element(known, {}, number_of);
    const std::int64_t number = number_of(newest);
    // Goes outward on both sides: from 50 it asks for 51, 49, 52, 48 and so on. `farthest` is a
    // multiple of `in_one_go`, so the last questions are waited for as well.
    for (std::int64_t distance = 1; distance <= farthest && menus.empty(); ++distance) {
        look_at(with_number(newest, number + distance));
        look_at(with_number(newest, number - distance));
        if (distance % in_one_go == 0 && !program.finish()) break;
    }
    std::ranges::sort(menus, {}, number_of);
    return menus;
}

std::map<ElementReference, Rect> places_in_menu(BusConversation& program, const ElementReference& menu,
                                                const Rect& told) {
    constexpr std::int32_t step = 4; // no item is lower
    std::map<ElementReference, Rect> places;
    for (std::int32_t y = told.y; y < told.y + told.height; y += step)
        ask_child_at(program, menu, {told.x + told.width / 2, y},
                     [&places, &told, y](const std::optional<ElementReference>& item) {
                         if (!item) return;
                         // The first point that meets an item sets its top, and later ones only
                         // stretch it. An item met at 104, 108 and 112 begins at 104 and is 112 -
                         // 104 + 4 = 12 high.
                         Rect& place =
                             places.try_emplace(*item, Rect{told.x, y, told.width, 0}).first->second;
                         place.height = y - place.y + step;
                     });
    program.finish();
    return places;
}

std::vector<ElementReference> visible_members(BusConversation& bus, const ElementReference& table,
                                              Rect area) {
    constexpr std::size_t most = 2000;
    if (area.empty()) return {};
    const std::int32_t middle = area.x + area.width / 2;
    // Each probe waits for its answers, as the next place depends on where the last member ended.
    // Only the crossings further down can be asked for together.
    auto rows = places_between(area.y, area.bottom(),
                               [&](std::int32_t y) { return member_at(bus, table, {middle, y}).bottom(); });
    if (rows.empty()) return {};
    const auto columns = places_between(area.x, area.right(), [&](std::int32_t x) {
        return member_at(bus, table, {x, rows[rows.size() / 2]}).right();
    });
    // With 30 columns, 2000 / 30 leaves at most 66 rows, counted from the top. The 1 keeps an area
    // without columns from dividing by zero.
    rows.resize(std::min(rows.size(), most / std::max<std::size_t>(columns.size(), 1)));

    std::vector<ElementReference> members;
    // Rows are the outer loop, which gives the order row by row. A member that covers several
    // crossings is listed once for each; the window reader drops such repeats when it adds them.
    for (const std::int32_t y : rows)
        for (const std::int32_t x : columns)
            ask_child_at(bus, table, {x, y}, [&members](std::optional<ElementReference> member) {
                if (member) members.push_back(std::move(*member));
            });
    bus.finish();
    return members;
}

} // namespace zizo
