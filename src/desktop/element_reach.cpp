// The way to a control of a window: into sight, out from under what lies over it, and by mouse and keys.
#include "base/text.h"
#include "desktop/element_kinds.h"
#include "desktop/elements.h"
#include "desktop/nothing_done.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <ranges>

namespace zizo {

namespace {

// A bar lies in what it scrolls, or in a frame of its own there.
bool can_scroll(const AccessibleNode& bar, const AccessibleNode& element) {
    constexpr std::size_t outermost = 2;
    return std::ranges::any_of(
        bar.holders | std::views::take(outermost),
        [&](const AccessibleHolder& holder) { return lies_in(element, holder.reference); });
}

std::unexpected<Failure> out_of_reach() {
    return fail("the element is out of sight, and its program doesn't bring it into view");
}

} // namespace

Result<FoundElement> Elements::lay_open(FoundElement element) {
    return uncover(TRY(bring_into_sight(std::move(element))));
}

// ---- Into sight

Result<FoundElement> Elements::bring_into_sight(FoundElement element) {
    if (element.record.clickable()) return element;
    const bool is_in_closed_menu = !element.node.opener.path.empty();
    if (is_in_closed_menu) {
        auto found = look_again({.node = {.reference = element.node.opener}});
        if (!found) return fail("what opens it has gone");
        TRY(click_at(TRY(lay_open(std::move(*found)))));
    } else if (!accessibility_.show(element.node.reference, time_to_act, stop_)) {
        return turn_wheel_to(std::move(element));
    }
    std::optional<Rect> place; // into which a popover slides
    const auto rests_in_sight = [&place](const AccessibleNode& node) {
        return is_in_sight(node) && std::exchange(place, node.box) == node.box;
    };
    // A menu takes a busy program a while.
    auto shown = wait_until(element, rests_in_sight, is_in_closed_menu ? time_to_act : time_to_show);
    if (shown) return std::move(*shown);
    return turn_wheel_to(std::move(element));
}

// Where a program can't be asked to scroll. Over another row, which lies in the same list, the wheel does
// nothing else; over a field it would change its value.
Result<FoundElement> Elements::turn_wheel_to(FoundElement row) {
    constexpr int most_turns = 60, lines_a_notch = 3, most_notches = 15;
    if (!is_row(row.node.type)) return move_bar_to(std::move(row));
    for (int turn = 0; turn < most_turns; ++turn) {
        Nodes rows = in_sight({row.node.type});
        std::erase_if(rows, [&](const AccessibleNode& other) {
            const Rect across{row.node.box.x, other.box.y, row.node.box.width, other.box.height};
            return common_part(other.box, across).empty();
        });
        // The first and the last one may be cut off.
        const auto visible =
            std::ranges::max_element(rows, {}, [](const AccessibleNode& other) { return other.box.height; });
        if (visible == rows.end()) break;
        const int lines = (row.node.box.y - visible->box.y) / std::max(visible->box.height, 1);
        const int notches = std::clamp(lines / lines_a_notch, -most_notches, most_notches);
        const Point place = placed(*visible).record.center();
        const auto way = TRY(way_to(place));
        TRY(mouse_.scroll(notches == 0 ? (lines < 0 ? 1 : -1) : -notches, place));
        auto now =
            wait_until(row, [&](const AccessibleNode& moved) { return moved.box.y != row.node.box.y; });
        if (!now) break;
        if (is_in_sight(now->node)) return std::move(*now);
        row = std::move(*now);
    }
    return out_of_reach();
}

// How far the content goes for a step of its bar is seen from the first one.
Result<FoundElement> Elements::move_bar_to(FoundElement element) {
    constexpr int most_moves = 4;
    double pixels_a_step = 1;
    for (int move = 0; move < most_moves; ++move) {
        const auto bar = scroll_bar_of(element);
        const auto before = bar ? number_in(bar->value) : std::nullopt;
        if (!before) break;
        const auto middle_of = [](const Rect& box) { return box.y + box.height / 2; };
        const int distance = middle_of(element.node.box) - middle_of(bar->box);
        const auto steps = std::lround(distance / pixels_a_step);
        const auto after = accessibility_.set_value(
            bar->reference, std::to_string(std::lround(*before) + steps), time_to_act, stop_);
        auto now = wait_until(element,
                              [&](const AccessibleNode& moved) { return moved.box.y != element.node.box.y; });
        const auto moved = after ? number_in(*after).value_or(*before) - *before : 0;
        if (!now || moved == 0) break;
        if (is_in_sight(now->node)) return std::move(*now);
        pixels_a_step = std::max(1.0, (element.node.box.y - now->node.box.y) / moved);
        element = std::move(*now);
    }
    return out_of_reach();
}

// The nearest one on its right scrolls it.
std::optional<AccessibleNode> Elements::scroll_bar_of(const FoundElement& element) {
    Nodes bars = in_sight({ControlType::scroll_bar});
    std::erase_if(bars, [&](const AccessibleNode& bar) {
        return bar.box.width > bar.box.height || bar.box.x < element.node.box.x ||
               !can_scroll(bar, element.node);
    });
    const auto nearest =
        std::ranges::min_element(bars, {}, [](const AccessibleNode& bar) { return bar.box.x; });
    return nearest == bars.end() ? std::nullopt : std::optional(*nearest);
}

// ---- Out from under what lies over it

// A click would press what lies over it. In a page that may be a bar at its edge, just where an element
// stands that has been brought into sight.
Result<FoundElement> Elements::uncover(FoundElement element) {
    if (element.node.in_popup) return element;
    TRY(close_lists_beside());
    TRY(move_from_tips(element));
    const auto find_cover = [&] {
        return accessibility_.control_over(window_.id, element.node, place_to_click(element), 500ms, stop_);
    };
    auto cover = find_cover();
    // A popover of GTK 3 lies in the window itself.
    if (cover && cover->type == ControlType::menu && windows_.foreground() == window_.id) {
        TRY(press("esc"));
        comes_true([&] { return !(cover = find_cover()) || cover->type != ControlType::menu; });
    }
    const Rect window = windows_.rect(window_.id).value_or(Rect{});
    const Point middle{element.record.x, window.y + window.height / 2};
    if (cover && accessibility_.show_at(element.node.reference, middle, time_to_act, stop_)) {
        const auto has_moved = [&](const AccessibleNode& now) {
            return is_in_sight(now) && now.box != element.node.box;
        };
        if (auto moved = wait_until(element, has_moved)) element = std::move(*moved);
        cover = find_cover();
    }
    if (!cover) return element;
    // A click does the same anywhere in a control, but not in a row, which may hold others.
    const ElementRecord whole = element.record;
    for (const auto& [right, down] : {std::pair(0, 0), {1, 0}, {0, 1}, {1, 1}}) {
        if (is_row(element.node.type)) break;
        element.record.w = whole.w / 2, element.record.h = whole.h / 2;
        element.record.x = whole.x + right * element.record.w;
        element.record.y = whole.y + down * element.record.h;
        if (!find_cover()) return element;
    }
    return nothing_done(fmt::format("the {} \"{}\" lies over it and would get the click",
                                    word_for(cover->type), truncate_ellipsis_n(cover->name, 80)),
                        "Close it or scroll first.");
}

// The first click beside an open list, menu or popover only closes that, or chooses from it.
Result<> Elements::close_lists_beside() {
    constexpr int deepest_menu = 4;
    for (int level = 0; level < deepest_menu; ++level) {
        const auto popups = windows_.popups_of(window_.id);
        if (popups.empty() || (!shows_suggestions() && !has_open_list(popups))) break;
        if (windows_.foreground() != window_.id) break; // it takes no key
        TRY(press("esc"));
        const bool has_closed = comes_true([&] { return windows_.popups_of(window_.id) != popups; });
        if (!has_closed) break; // the next key would go to the window
    }
    return {};
}

bool Elements::has_open_list(const std::vector<Rect>& popups) {
    return std::ranges::any_of(in_sight(interactive_types), [&](const AccessibleNode& entry) {
        return entry.in_popup && std::ranges::any_of(popups, [&](const Rect& popup) {
                   return common_part(entry.box, popup) == entry.box;
               });
    });
}

// Browsers use popups too, and say nothing of them.
bool Elements::shows_suggestions() {
    return app_kind_for_exe(window_.program) != AppKind::browser && window_.traits().tells_kinds_of_popups &&
           (windows_.has_suggestions(window_.id) || windows_.has_open_menu(window_.id));
}

// They go away when the pointer does. What stays would get the click.
Result<> Elements::move_from_tips(const FoundElement& element) {
    const Point place = place_to_click(element);
    const auto is_under_popup = [&] {
        return std::ranges::any_of(windows_.popups_of(window_.id),
                                   [&](const Rect& popup) { return popup.contains(place); }) &&
               windows_.at(place) != window_.id;
    };
    if (!is_under_popup()) return {};
    TRY(mouse_.move_to(place));
    if (comes_true(std::not_fn(is_under_popup))) return {};
    return nothing_done("something that the program has opened lies over it and would get the click",
                        "Close that first.");
}

// ---- Mouse and keys, which do nothing after a stop

// People click a check box on its mark: some programs leave the rest of its line without effect.
Point Elements::place_to_click(const FoundElement& element) {
    const ControlType type = element.node.type;
    const ElementRecord& record = element.record;
    const bool has_mark = type == ControlType::check_box || type == ControlType::radio_button;
    if (!has_mark || record.w <= 2 * record.h) return record.center();
    return {record.x + record.h / 2, record.y + record.h / 2};
}

Result<AgentWindow::Way> Elements::way_to(Point place) {
    if (stop_.stop_requested()) return stopped();
    return run_window().way_to(place, window_.id);
}

Result<> Elements::click_at(const FoundElement& element) {
    const Point place = place_to_click(element);
    const auto way = TRY(way_to(place));
    run_.clicked_texts = {element.row.begin(), element.row.end()};
    // Qt tells of no rows: the cells of one only lie side by side.
    for (const FoundElement& told : run_.found)
        if (told.window == window_.id && told.node.type == element.node.type &&
            told.node.box.y == element.node.box.y && told.node.box.height == element.node.box.height)
            run_.clicked_texts.insert({told.node.name, told.node.value});
    run_.clicked_texts.insert({element.node.name, element.node.value});
    return mouse_.click_at(place);
}

Result<> Elements::press(std::string_view key_combo) {
    if (stop_.stop_requested()) return stopped();
    return keyboard_.press_key_combo(key_combo, addressee());
}

} // namespace zizo
