// The way to a control of a window: into sight, out from under what lies over it, and by mouse and keys.
#include "base/text.h"
#include "desktop/close_popups.h"
#include "desktop/element_kinds.h"
#include "desktop/elements.h"
#include "desktop/nothing_done.h"

#include <fmt/format.h>

#include <algorithm>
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

// Where a program can't be asked to scroll.
Result<FoundElement> Elements::turn_wheel_to(FoundElement element) {
    constexpr int most_turns = 60, most_notches = 15, lines_a_notch = 3, usual_line = 20;
    const int line = is_row(element.node.type) ? std::max(element.node.box.height, 1) : usual_line;
    for (int turn = 0; turn < most_turns; ++turn) {
        const auto place = place_for_wheel(element);
        if (!place) break;
        const int distance = place->y - element.record.center().y;
        int notches = std::clamp(distance / (lines_a_notch * line), -most_notches, most_notches);
        if (notches == 0) notches = distance > 0 ? 1 : -1;
        const auto way = TRY(way_to(*place));
        TRY(input_.move_pointer(*place));
        TRY(input_.turn_wheel(notches));
        auto now = wait_until(element,
                              [&](const AccessibleNode& moved) { return moved.box.y != element.node.box.y; });
        if (!now) break;
        if (is_in_sight(now->node)) return std::move(*now);
        element = std::move(*now);
    }
    return fail("the element is out of sight, and its program doesn't bring it into view");
}

// Over another row of its list or over the bar that scrolls it, the wheel does nothing else. Over a field it
// would change its value.
std::optional<Point> Elements::place_for_wheel(const FoundElement& element) {
    const Rect& box = element.node.box;
    const bool is_in_list = is_row(element.node.type);
    Nodes nodes = in_sight({is_in_list ? element.node.type : ControlType::scroll_bar});
    std::erase_if(nodes, [&](const AccessibleNode& each) {
        if (is_in_list)
            return each.in_popup != element.node.in_popup || each.box.right() <= box.x ||
                   each.box.x >= box.right();
        return each.box.width > each.box.height || each.box.x < box.x || !can_scroll(each, element.node);
    });
    // The first and the last row may be cut off. Of several bars the nearest one scrolls it.
    const auto best = std::ranges::max_element(
        nodes, {}, [&](const AccessibleNode& each) { return is_in_list ? each.box.height : -each.box.x; });
    return best == nodes.end() ? std::nullopt : std::optional(placed(*best).record.center());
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
    const auto is_open = [&] { return windows_.foreground() == window_.id && has_open_list(); };
    return close_popups(windows_, window_.id, is_open, [&] { return press("esc"); }, time_to_show, stop_);
}

// And not only a tip.
bool Elements::has_open_list() {
    const std::vector<Rect> popups = windows_.popups_of(window_.id);
    if (popups.empty()) return false;
    // Browsers use popups too, and say nothing of them.
    const bool tells_kinds =
        app_kind_for_exe(window_.program) != AppKind::browser && window_.traits().tells_kinds_of_popups;
    if (tells_kinds && (windows_.has_suggestions(window_.id) || windows_.has_open_menu(window_.id)))
        return true;
    return std::ranges::any_of(in_sight(interactive_types), [&](const AccessibleNode& entry) {
        return entry.in_popup && std::ranges::any_of(popups, [&](const Rect& popup) {
                   return common_part(entry.box, popup) == entry.box;
               });
    });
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
    TRY(input_.move_pointer(place));
    if (comes_true(std::not_fn(is_under_popup))) return {};
    return nothing_done("something that the program has opened lies over it and would get the click",
                        "Close that first.");
}

// ---- Mouse and keys, which do nothing after a stop

// People click a check box on its mark: some programs leave the rest of its line without effect.
Point Elements::place_to_click(const FoundElement& element) {
    const ElementRecord& record = element.record;
    if (!has_mark(element.node.type) || record.w <= 2 * record.h) return record.center();
    return {record.x + record.h / 2, record.y + record.h / 2};
}

Result<AgentWindow::Way> Elements::way_to(Point place) {
    if (stop_.stop_requested()) return stopped();
    return run_window().way_to(place, window_.id);
}

Result<AgentWindow::Way> Elements::point_at(const FoundElement& element) {
    const Point place = place_to_click(element);
    auto way = TRY(way_to(place));
    TRY(input_.move_pointer(place));
    return way;
}

Result<> Elements::click_at(const FoundElement& element, int times) {
    const auto way = TRY(point_at(element));
    run_.clicked_texts = {element.row.begin(), element.row.end()};
    // Qt tells of no rows: the cells of one only lie side by side.
    for (const FoundElement& told : run_.found)
        if (told.window == window_.id && told.node.type == element.node.type &&
            told.node.box.y == element.node.box.y && told.node.box.height == element.node.box.height)
            run_.clicked_texts.insert({told.node.name, told.node.value});
    run_.clicked_texts.insert({element.node.name, element.node.value});
    return input_.click(MouseButton::left, times);
}

Result<> Elements::press(std::string_view key_combo) {
    if (stop_.stop_requested()) return stopped();
    return keyboard_.press_key_combo(key_combo, addressee());
}

} // namespace zizo
