// How the controls of a window are clicked, checked, chosen and opened.
#include "base/text.h"
#include "desktop/app_text.h"
#include "desktop/element_kinds.h"
#include "desktop/elements.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <ranges>

namespace zizo {

namespace {

struct ActionWords {
    std::string_view pattern, failed, done;
};

ActionWords words_for(ElementAction action) {
    switch (action) {
    case ElementAction::invoke:
        return {"Invoke", "invoke failed", "invoked"};
    case ElementAction::toggle:
        return {"Toggle", "toggle failed", "toggled"};
    case ElementAction::check:
        return {"Toggle", "check failed", "checked"};
    case ElementAction::uncheck:
        return {"Toggle", "uncheck failed", "unchecked"};
    case ElementAction::select:
        return {"SelectionItem", "select failed", "selected"};
    case ElementAction::expand:
        return {"ExpandCollapse", "expand failed", "expanded"};
    case ElementAction::focus:
        break;
    }
    return {"", "could not focus", "focused"};
}

// All that a click does to it.
bool only_opens_menu(const AccessibleNode& node) {
    return node.type == ControlType::button && node.can_expand && !node.can_invoke;
}

bool offers(const AccessibleNode& node, ElementAction action) {
    switch (action) {
    case ElementAction::invoke:
        return node.can_invoke || only_opens_menu(node);
    case ElementAction::toggle:
    case ElementAction::uncheck:
        return node.can_toggle;
    case ElementAction::check:
        return node.can_toggle || node.type == ControlType::radio_button;
    case ElementAction::select:
        return node.can_select;
    case ElementAction::expand:
        return node.can_expand;
    case ElementAction::focus:
        break;
    }
    return true;
}

// None: an element's state doesn't tell.
std::optional<bool> is_done(const AccessibleNode& node, ElementAction action) {
    switch (action) {
    case ElementAction::check:
        return node.checked;
    case ElementAction::uncheck:
        return !node.checked;
    case ElementAction::select:
        if (node.type == ControlType::radio_button) return node.checked;
        return node.selected ? std::optional(true) : std::nullopt;
    case ElementAction::expand:
        return node.expanded ? std::optional(true) : std::nullopt;
    default:
        return std::nullopt;
    }
}

// People click a check box on its mark: some programs leave the rest of its line without effect.
Point place_to_click(const FoundElement& element) {
    const ControlType type = element.node.type;
    const ElementRecord& record = element.record;
    const bool has_mark = type == ControlType::check_box || type == ControlType::radio_button;
    if (!has_mark || record.w <= 2 * record.h) return record.center();
    return {record.x + record.h / 2, record.y + record.h / 2};
}

// GTK 3 calls whatever is to be checked there unchecked.
bool is_in_menu_of_button(const AccessibleNode& node) {
    return std::ranges::count(node.holders, ControlType::button, &AccessibleHolder::type) > 0;
}

// A bar lies in what it scrolls, or in a frame of its own there.
bool can_scroll(const AccessibleNode& bar, const AccessibleNode& element) {
    constexpr std::size_t outermost = 2;
    return std::ranges::any_of(
        bar.holders | std::views::take(outermost), [&](const AccessibleHolder& holder) {
            return std::ranges::count(element.holders, holder.reference, &AccessibleHolder::reference) > 0;
        });
}

std::unexpected<Failure> is_put_away() {
    return fail("its program hides the element now, so nothing was done. Open the part that it is in first.");
}

// GTK 3 and Qt don't tell what they suggest under a field. But they say of each popup what it is, which
// browsers don't, though they use them too.
bool shows_suggestions(DesktopWindows& windows, WindowId id) {
    const DesktopWindow window = windows.describe(id);
    return window.traits().tells_kinds_of_popups && app_kind_for_exe(window.program) != AppKind::browser &&
           (windows.has_suggestions(id) || windows.has_open_menu(id));
}

} // namespace

Result<Elements::Done> Elements::click(const ElementTarget& target, std::stop_token stop) {
    FoundElement element = TRY(find_meant(target, Use::any, stop));
    if (!element.node.enabled) return fail("the element is disabled");
    if (element.node.hidden) return is_put_away();
    TRY(check_selection_is_seen(element));
    if (element.node.can_toggle && is_group_with_mark(element, stop))
        return perform_action(target, ElementAction::toggle, stop);
    auto shown = bring_into_sight(element, stop);
    if (!shown) {
        // To "invoke" a row that nobody sees does nothing in most programs.
        if (!element.node.opener.path.empty() || !element.node.can_invoke || is_row(element.node.type))
            return std::unexpected(shown.error());
        TRY(accessibility_.act(element.node.reference, ElementAction::invoke, time_to_act, std::move(stop)));
        return Done{std::move(element.record), "invoked"};
    }
    shown = TRY(uncover(std::move(*shown), stop));
    TRY(click_at(*shown));
    Done done{shown->record, "clicked", {}, place_to_click(*shown)};
    const bool shows_a_mark =
        shown->node.type == ControlType::check_box || shown->node.type == ControlType::radio_button;
    if (!shows_a_mark) return done;
    const auto changed = wait_until(*shown, time_to_show, stop, [&](const AccessibleNode& node) {
        return node.checked != shown->node.checked;
    });
    if (!changed && stop.stop_requested()) return done; // nobody has waited for it
    done.changed = changed.has_value();
    if (!*done.changed && !is_in_menu_of_button(shown->node))
        done.message =
            fmt::format("it is still {} after a click on", shown->node.checked ? "checked" : "unchecked");
    return done;
}

Result<Elements::Done> Elements::perform_action(const ElementTarget& target, ElementAction action,
                                                std::stop_token stop) {
    const FoundElement element = TRY(find_meant(target, Use::any, stop));
    const ActionWords words = words_for(action);
    if (!offers(element.node, action)) return fail(fmt::format("element has no {} pattern", words.pattern));
    const auto failed = [&](const Failure& failure) {
        return fail(fmt::format("{}: {}", words.failed, failure.sentence), failure.kind);
    };
    // Most programs would say yes, and do nothing.
    if (!element.node.enabled) return failed({"the element is disabled"});
    if (element.node.hidden) return is_put_away();
    if (is_done(element.node, action) == true)
        return Done{element.record, fmt::format("already {}", words.done), false};
    TRY(check_selection_is_seen(element));
    if (const auto done = act_on(element, action, stop); !done) return failed(done.error());

    const bool is_marked = element.node.can_toggle && element.node.type == ControlType::check_box;
    const auto holds = [&](const AccessibleNode& node) {
        return action == ElementAction::toggle ? node.checked != element.node.checked
                                               : is_done(node, action) == true;
    };
    Done done{element.record, std::string(words.done)};
    if (action == ElementAction::invoke || action == ElementAction::focus) return done;
    if (wait_until(element, time_to_show, stop, holds))
        done.changed = true;
    else if (stop.stop_requested())
        return fail("Stopped.", FailureKind::stopped);
    else if (is_marked && is_in_menu_of_button(element.node))
        done.message = "the program doesn't tell whether it is checked now, the screenshot does: clicked";
    else if (is_marked)
        return failed({fmt::format("it is still {}", element.node.checked ? "checked" : "unchecked")});
    return done;
}

// In Qt a whole group may have a mark. It stands where the style wants it, and not in the middle.
bool Elements::is_group_with_mark(const FoundElement& element, const std::stop_token& stop) {
    constexpr std::int32_t highest_line = 45;
    const AccessibleNode& node = element.node;
    if (node.type != ControlType::check_box || node.in_page || node.box.height <= highest_line) return false;
    const auto lies_in_it = [&](const AccessibleNode& other) {
        return std::ranges::count(other.holders, node.reference, &AccessibleHolder::reference) > 0;
    };
    return std::ranges::any_of(accessibility_.descendants(element.window, {.hidden_too = false}, stop)
                                   .value_or(std::vector<AccessibleNode>()),
                               lies_in_it);
}

// "Delete", "Send" and "Bold" act on what is selected, which may be the user's next choice by now.
Result<> Elements::check_selection_is_seen(const FoundElement& element) {
    const ControlType type = element.node.type;
    const bool is_pressed = type == ControlType::split_button ||
                            ((type == ControlType::button || type == ControlType::menu_item) &&
                             !element.node.can_expand); // which would only open it
    if (!is_pressed || !AgentWindow(windows_, run_).has_user_worked_unseen(element.window)) return {};
    return fail(fmt::format(
        "the user has clicked or typed in this window since you last looked, and \"{}\" would act "
        "on what is selected there now, so nothing was done. Look what that is, select the right "
        "thing if it is another one, then send this step again.",
        element.record.name));
}

// A program may run a whole dialog before it answers, and some are stuck for good when a key is pressed
// meanwhile. So menus and lists are opened, and their items clicked.
Result<> Elements::act_on(const FoundElement& element, ElementAction action, const std::stop_token& stop) {
    const ControlType type = element.node.type;
    // Told to open a row, many programs open the one that is selected.
    const bool is_in_table = type == ControlType::tree_item || type == ControlType::data_item;
    if (action == ElementAction::invoke && is_in_table && !element.node.in_page) {
        const FoundElement row = TRY(uncover(TRY(bring_into_sight(element, stop)), stop));
        const Point place = place_to_click(row);
        const auto way = TRY(AgentWindow(windows_, run_).way_to(place, row.window));
        return mouse_.double_click(place);
    }
    const bool is_pressed = (action == ElementAction::invoke &&
                             (type == ControlType::button || type == ControlType::menu_item ||
                              type == ControlType::hyperlink || type == ControlType::split_button)) ||
                            (action == ElementAction::expand && only_opens_menu(element.node));
    if (is_pressed || !element.node.opener.path.empty()) {
        const auto shown = bring_into_sight(element, stop);
        if (shown) return click_at(TRY(uncover(*shown, stop)));
        if (!element.node.opener.path.empty()) return std::unexpected(shown.error());
    }
    const auto done = accessibility_.act(element.node.reference, action, time_to_act, stop);
    // The branches of Qt's trees open only as they do for a person.
    const bool is_branch = action == ElementAction::expand && type == ControlType::tree_item;
    if (done || done.error().kind != FailureKind::other || !is_branch || !element.record.clickable())
        return done;
    TRY(click_at(TRY(uncover(element, stop))));
    return press("right");
}

// A click would press what lies over it. In a page that may be a bar at its edge, just where an element
// stands that has been brought into sight.
Result<FoundElement> Elements::uncover(FoundElement element, const std::stop_token& stop) {
    if (element.node.in_popup) return element;
    TRY(close_lists_beside(element, stop));
    const auto find_cover = [&] {
        return accessibility_.control_over(element.window, element.node, place_to_click(element),
                                           time_to_look_over, stop);
    };
    auto cover = find_cover();
    // A popover of GTK 3 lies in the window itself.
    if (cover && cover->type == ControlType::menu && windows_.foreground() == element.window) {
        TRY(press("esc"));
        const auto start = system_clock().steady_now();
        while ((cover = find_cover()) && cover->type == ControlType::menu &&
               system_clock().steady_now() - start < time_to_show)
            if (!system_clock().sleep(30ms, stop)) return stopped();
    }
    const Rect window = windows_.rect(element.window).value_or(Rect{});
    const Point middle{element.record.x, window.y + window.height / 2};
    if (cover && accessibility_.show_at(element.node.reference, middle, time_to_act, stop)) {
        const auto has_moved = [&](const AccessibleNode& now) {
            return is_in_sight(now) && now.box != element.node.box;
        };
        if (auto moved = wait_until(element, time_to_show, stop, has_moved)) element = std::move(*moved);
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
    return fail(
        fmt::format("the {} \"{}\" lies over it and would get the click, so nothing was done. Close it or "
                    "scroll first.",
                    word_for(cover->type), truncate_ellipsis_n(cover->name, 80)));
}

// The first click beside an open list, menu or popover only closes that, or chooses from it.
Result<> Elements::close_lists_beside(const FoundElement& element, const std::stop_token& stop) {
    constexpr int deepest_menu = 4;
    for (int level = 0; level < deepest_menu; ++level) {
        const auto popups = windows_.popups_of(element.window);
        if (popups.empty()) break;
        if (!has_open_list(element.window, popups, stop) && !shows_suggestions(windows_, element.window))
            break;
        if (windows_.foreground() != element.window) break; // the key would go elsewhere
        TRY(press("esc"));
        const auto start = system_clock().steady_now();
        while (windows_.popups_of(element.window) == popups &&
               system_clock().steady_now() - start < time_to_show)
            if (!system_clock().sleep(30ms, stop)) return stopped();
        if (windows_.popups_of(element.window) == popups) break; // the next key would go to the window
    }
    return move_from_tips(element, stop);
}

bool Elements::has_open_list(WindowId window, const std::vector<Rect>& popups, const std::stop_token& stop) {
    const auto entries =
        accessibility_.descendants(window, {.types = interactive_types, .hidden_too = false}, stop);
    return entries && std::ranges::any_of(*entries, [&](const AccessibleNode& entry) {
               return entry.in_popup && is_in_sight(entry) &&
                      std::ranges::any_of(popups, [&](const Rect& popup) {
                          return common_part(entry.box, popup) == entry.box;
                      });
           });
}

// They go away when the pointer does. What stays would get the click.
Result<> Elements::move_from_tips(const FoundElement& element, const std::stop_token& stop) {
    const Point place = place_to_click(element);
    const auto is_under_popup = [&] {
        return std::ranges::any_of(windows_.popups_of(element.window),
                                   [&](const Rect& popup) { return popup.contains(place); }) &&
               windows_.at(place) != element.window;
    };
    if (!is_under_popup()) return {};
    TRY(mouse_.move_to(place));
    const auto start = system_clock().steady_now();
    while (is_under_popup()) {
        if (system_clock().steady_now() - start > time_to_show)
            return fail(
                "something that the program has opened lies over it and would get the click, so nothing was "
                "done. Close that first.");
        if (!system_clock().sleep(30ms, stop)) return stopped();
    }
    return {};
}

Result<> Elements::click_at(const FoundElement& element) {
    const Point place = place_to_click(element);
    const auto way = TRY(AgentWindow(windows_, run_).way_to(place, element.window));
    run_.clicked_texts = {element.row.begin(), element.row.end()};
    // Qt tells of no rows: the cells of one only lie side by side.
    for (const FoundElement& told : run_.found)
        if (told.window == element.window && told.node.type == element.node.type &&
            told.node.box.y == element.node.box.y && told.node.box.height == element.node.box.height)
            run_.clicked_texts.insert({told.node.name, told.node.value});
    run_.clicked_texts.insert({element.node.name, element.node.value});
    return mouse_.click_at(place);
}

// The user may have turned to another window while the last thing was looked at.
Result<> Elements::check_keyboard() {
    if (!AgentWindow(windows_, run_).has_lost_keyboard()) return {};
    return fail(
        "the user has turned to a window of his own, which would have got the keys. A part of it may be "
        "done.");
}

Result<> Elements::press(std::string_view key_combo) {
    TRY(check_keyboard());
    return keyboard_.press_key_combo(key_combo);
}

Result<FoundElement> Elements::bring_into_sight(FoundElement element, const std::stop_token& stop) {
    if (element.record.clickable()) return element;
    if (!element.node.opener.path.empty()) {
        FoundElement opener = element;
        opener.node.reference = element.node.opener;
        opener.node.type = ControlType::unknown;
        auto found = look_again(opener, stop);
        if (!found) return fail("what opens it has gone");
        TRY(click_at(TRY(uncover(TRY(bring_into_sight(std::move(*found), stop)), stop))));
    } else if (!accessibility_.show(element.node.reference, time_to_act, stop)) {
        return turn_wheel_to(std::move(element), stop);
    }
    std::optional<Rect> place; // into which a popover slides
    const auto rests_in_sight = [&place](const AccessibleNode& node) {
        return is_in_sight(node) && std::exchange(place, node.box) == node.box;
    };
    // A menu takes a busy program a while.
    const Milliseconds limit = element.node.opener.path.empty() ? time_to_show : time_to_act;
    if (auto shown = wait_until(element, limit, stop, rests_in_sight)) return std::move(*shown);
    if (stop.stop_requested()) return stopped();
    return turn_wheel_to(std::move(element), stop);
}

std::unexpected<Failure> Elements::out_of_reach() {
    return fail("the element is out of sight, and its program doesn't bring it into view");
}

// The nearest one on its right scrolls it.
std::optional<AccessibleNode> Elements::scroll_bar_of(const FoundElement& element,
                                                      const std::stop_token& stop) {
    auto bars =
        accessibility_
            .descendants(element.window, {.types = {ControlType::scroll_bar}, .hidden_too = false}, stop)
            .value_or(std::vector<AccessibleNode>());
    std::erase_if(bars, [&](const AccessibleNode& bar) {
        return !is_in_sight(bar) || bar.box.width > bar.box.height || bar.box.x < element.node.box.x ||
               !can_scroll(bar, element.node);
    });
    const auto nearest =
        std::ranges::min_element(bars, {}, [](const AccessibleNode& bar) { return bar.box.x; });
    return nearest == bars.end() ? std::nullopt : std::optional(*nearest);
}

// How far the content goes for a step of its bar is seen from the first one.
Result<FoundElement> Elements::move_bar_to(FoundElement element, const std::stop_token& stop) {
    constexpr int most_moves = 4;
    double pixels_a_step = 1;
    for (int move = 0; move < most_moves; ++move) {
        const auto bar = scroll_bar_of(element, stop);
        const auto before = bar ? number_in(bar->value) : std::nullopt;
        if (!before) break;
        const auto middle_of = [](const Rect& box) { return box.y + box.height / 2; };
        const int distance = middle_of(element.node.box) - middle_of(bar->box);
        const auto steps = std::lround(distance / pixels_a_step);
        const auto after = accessibility_.set_value(
            bar->reference, std::to_string(std::lround(*before) + steps), time_to_act, stop);
        auto now = wait_until(element, time_to_show, stop,
                              [&](const AccessibleNode& moved) { return moved.box.y != element.node.box.y; });
        const auto moved = after ? number_in(*after).value_or(*before) - *before : 0;
        if (!now || moved == 0) break;
        if (is_in_sight(now->node)) return std::move(*now);
        pixels_a_step = std::max(1.0, (element.node.box.y - now->node.box.y) / moved);
        element = std::move(*now);
    }
    return out_of_reach();
}

// Where a program can't be asked to scroll. Over another row, which lies in the same list, the wheel does
// nothing else; over a field it would change its value.
Result<FoundElement> Elements::turn_wheel_to(FoundElement row, const std::stop_token& stop) {
    constexpr int most_turns = 60, lines_a_notch = 3, most_notches = 15;
    if (!is_row(row.node.type)) return move_bar_to(std::move(row), stop);
    const auto is_beside = [&](const AccessibleNode& other) {
        return is_in_sight(other) &&
               common_part({other.box.x, 0, other.box.width, 1}, {row.node.box.x, 0, row.node.box.width, 1})
                       .width > 0;
    };
    for (int turn = 0; turn < most_turns; ++turn) {
        auto rows =
            accessibility_.descendants(row.window, {.types = {row.node.type}, .hidden_too = false}, stop)
                .value_or(std::vector<AccessibleNode>());
        std::erase_if(rows, [&](const AccessibleNode& other) { return !is_beside(other); });
        // The first and the last one may be cut off.
        const auto visible =
            std::ranges::max_element(rows, {}, [](const AccessibleNode& other) { return other.box.height; });
        if (visible == rows.end()) break;
        const int lines = (row.node.box.y - visible->box.y) / std::max(visible->box.height, 1);
        const int notches = std::clamp(lines / lines_a_notch, -most_notches, most_notches);
        const Point place = placed(*visible, row.window).record.center();
        const auto way = TRY(AgentWindow(windows_, run_).way_to(place, row.window));
        TRY(mouse_.scroll(notches == 0 ? (lines < 0 ? 1 : -1) : -notches, place));
        auto now = wait_until(row, time_to_show, stop,
                              [&](const AccessibleNode& moved) { return moved.box.y != row.node.box.y; });
        if (!now) break;
        if (is_in_sight(now->node)) return std::move(*now);
        row = std::move(*now);
    }
    return out_of_reach();
}

} // namespace zizo
