// Finds the menus that Qt doesn't list.
#include "platform/linux/atspi/unlisted_menus.h"

#include "platform/linux/atspi/accessible_answers.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

namespace zizo {

using namespace bus_interface;

namespace {

// "/org/a11y/atspi/accessible/2147483655"
std::int64_t number_of(const ElementReference& element) {
    const std::string& path = element.path;
    std::int64_t number = 0;
    // The number is 64 bits wide, as the one in the example above is already too large for a
    // signed 32-bit integer. A last part that isn't a number counts as 0.
    std::from_chars(path.data() + path.rfind('/') + 1, path.data() + path.size(), number);
    return number;
}

ElementReference with_number(const ElementReference& element, std::int64_t number) {
    // Keeps the program and all of the path before its last slash, so ".../7" with 8 becomes
    // ".../8". Whether such an element exists is only known once it is asked.
    return {element.program, fmt::format("{}/{}", element.path.substr(0, element.path.rfind('/')), number)};
}

} // namespace

std::vector<ElementReference> unlisted_menus(BusConversation& program,
                                             std::span<const ElementReference> known) {
    constexpr std::int64_t in_one_go = 100, farthest = 3000;
    std::vector<ElementReference> menus;
    const auto look_at = [&](ElementReference element) {
        program.ask(element, accessible, "GetRole", [&, element](DBusMessage* answer) {
            // Most numbers tried may belong to nothing, so a missing answer is simply passed over.
            if (!answer || control_type_of(role_in(answer)) != ControlType::menu) return;
            program.ask(element, accessible, "GetState", [&menus, element](DBusMessage* answer) {
                if (has(states_in(answer), ElementState::showing)) menus.push_back(element);
            });
        });
    };
    // `known` must not be empty, or there is no greatest element to refer to.
    const ElementReference& newest = *std::ranges::max_element(known, {}, number_of);
    const std::int64_t number = number_of(newest);
    for (std::int64_t distance = 1; distance <= farthest && menus.empty(); ++distance) {
        look_at(with_number(newest, number + distance));
        look_at(with_number(newest, number - distance));
        // Questions go out in rounds of a hundred steps, two hundred numbers, rather than waiting
        // for each. When the conversation fails the search ends with what it has found.
        if (distance % in_one_go == 0 && !program.finish()) break;
    }
    // Menus are found by their distance from the newest known element, so they are put back in the
    // order of their numbers.
    std::ranges::sort(menus, {}, number_of);
    return menus;
}

std::map<ElementReference, Rect> places_in_menu(BusConversation& program, const ElementReference& menu,
                                                const Rect& told) {
    constexpr std::int32_t step = 4; // no item is lower
    std::map<ElementReference, Rect> places;
    for (std::int32_t y = told.y; y < told.y + told.height; y += step)
        ask_child_at(
            program, menu, {told.x + told.width / 2, y},
            [&places, &told, y](const std::optional<ElementReference>& item) {
                if (!item) return;
                // try_emplace leaves an item that is already there as it is, so `place.y` stays
                // the first height at which it was met.
                Rect& place = places.try_emplace(*item, Rect{told.x, y, told.width, 0}).first->second;
                place.height = y - place.y + step;
            });
    program.finish();
    return places;
}

} // namespace zizo
