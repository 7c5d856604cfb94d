// How the controls of a window are clicked, checked, chosen and opened.
#include "desktop/element_kinds.h"
#include "desktop/elements.h"
#include "desktop/nothing_done.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

struct ActionWords {
    std::string_view pattern, failed, done;
};

// In the order of the actions.
constexpr ActionWords words_for_actions[] = {
    {"Invoke", "invoke failed", "invoked"},
    {"Toggle", "toggle failed", "toggled"},
    {"Toggle", "check failed", "checked"},
    {"Toggle", "uncheck failed", "unchecked"},
    {"SelectionItem", "select failed", "selected"},
    {"ExpandCollapse", "expand failed", "expanded"},
    {"", "could not focus", "focused"},
};

// All that a click does to it. The menus of a page may open as soon as the pointer comes, and close with the
// click.
bool only_opens_menu(const AccessibleNode& node) {
    if (node.type == ControlType::menu_item) return node.can_expand && !node.in_page;
    return node.type == ControlType::button && node.can_expand && !node.can_invoke;
}

bool offers(const AccessibleNode& node, ElementAction action) {
    if (action == ElementAction::focus) return true;
    if (action == ElementAction::invoke) return node.can_invoke || only_opens_menu(node);
    if (action == ElementAction::select) return node.can_select;
    if (action == ElementAction::expand) return node.can_expand;
    return node.can_toggle || (action == ElementAction::check && node.type == ControlType::radio_button);
}

// As far as the element's state tells that.
bool is_done(const AccessibleNode& node, ElementAction action) {
    if (action == ElementAction::uncheck) return !node.checked;
    if (action == ElementAction::expand) return node.expanded;
    if (action == ElementAction::select && node.type != ControlType::radio_button) return node.selected;
    return (action == ElementAction::check || action == ElementAction::select) && node.checked;
}

std::unexpected<Failure> is_put_away() {
    return nothing_done("its program hides the element now", "Open the part that it is in first.");
}

} // namespace

Result<Elements::Done> Elements::click(const ElementTarget& target) {
    FoundElement element = TRY(find_meant(target));
    if (!element.node.enabled) return fail("the element is disabled");
    if (element.node.hidden) return is_put_away();
    TRY(check_selection_is_seen(element));
    if (element.node.can_toggle && is_group_with_mark(element))
        return perform_action(target, ElementAction::toggle);
    auto shown = bring_into_sight(element);
    if (!shown) {
        // To "invoke" a row that nobody sees does nothing in most programs.
        if (!element.node.opener.path.empty() || !element.node.can_invoke || is_row(element.node.type))
            return std::unexpected(shown.error());
        run_window().note_use(window_.id);
        TRY(accessibility_.act(element.node.reference, ElementAction::invoke, time_to_act, stop_));
        return Done{std::move(element.record), "invoked"};
    }
    shown = TRY(uncover(std::move(*shown)));
    TRY(click_at(*shown));
    Done done{shown->record, "clicked", {}, place_to_click(*shown)};
    if (has_mark(shown->node.type)) look_for_effect(done, *shown);
    if (done.changed == false)
        done.message =
            fmt::format("it is still {} after a click on", shown->node.checked ? "checked" : "unchecked");
    return done;
}

Result<Elements::Done> Elements::perform_action(const ElementTarget& target, ElementAction action) {
    const FoundElement element = TRY(find_meant(target));
    const ActionWords& words = words_for_actions[std::size_t(action)];
    if (!offers(element.node, action)) return fail(fmt::format("element has no {} pattern", words.pattern));
    const auto failed = [&](const Failure& failure) {
        return fail(fmt::format("{}: {}", words.failed, failure.sentence), failure.kind);
    };
    // Most programs would say yes, and do nothing.
    if (!element.node.enabled) return failed({"the element is disabled"});
    if (element.node.hidden) return is_put_away();
    if (is_done(element.node, action))
        return Done{element.record, fmt::format("already {}", words.done), false};
    TRY(check_selection_is_seen(element));
    if (const auto done = act_on(element, action); !done) return failed(done.error());

    Done done{element.record, std::string(words.done)};
    if (action != ElementAction::invoke && action != ElementAction::focus) look_for_effect(done, element);
    if (done.changed == false)
        return failed({fmt::format("it is still {}", element.node.checked ? "checked" : "unchecked")});
    return done;
}

// Whether it is in another state than before, which is sure to be told only of a mark.
void Elements::look_for_effect(Done& done, const FoundElement& element) {
    const AccessibleNode& before = element.node;
    const auto has_changed = [&](const AccessibleNode& now) {
        return now.checked != before.checked || now.selected != before.selected ||
               now.expanded != before.expanded;
    };
    if (wait_until(element, has_changed)) {
        done.changed = true;
    } else if (has_mark(before.type) && look_again(element) && !stop_.stop_requested()) {
        // GTK 3 calls whatever is to be checked in the menu of a button unchecked.
        if (!lies_in(before, ControlType::button)) return void(done.changed = false);
        done.message = "the program doesn't tell whether it is checked now, the screenshot does: clicked";
    }
}

// In Qt a whole group may have a mark. It stands where the style wants it, and not in the middle.
bool Elements::is_group_with_mark(const FoundElement& element) {
    constexpr std::int32_t highest_line = 45;
    const AccessibleNode& node = element.node;
    if (node.type != ControlType::check_box || node.in_page || node.box.height <= highest_line) return false;
    return std::ranges::any_of(ask({.hidden_too = false}),
                               [&](const AccessibleNode& other) { return lies_in(other, node.reference); });
}

// "Delete", "Send" and "Bold" act on what is selected, which may be the user's next choice by now.
Result<> Elements::check_selection_is_seen(const FoundElement& element) {
    const ControlType type = element.node.type;
    const bool is_pressed = (type == ControlType::button || type == ControlType::menu_item) &&
                            !element.node.can_expand; // which would only open it
    if (!is_pressed || !run_window().has_user_worked_unseen(window_.id)) return {};
    run_window().user_is_told_of(window_.id);
    return nothing_done(
        fmt::format("the user has clicked or typed in this window since you last looked, and \"{}\" would "
                    "act on what is selected there now",
                    element.record.name),
        "Look what that is, select the right thing if it is another one, then send this step again.");
}

// A program may run a whole dialog before it answers, and some are stuck for good when a key is pressed
// meanwhile. So menus and lists are opened, and their items clicked.
Result<> Elements::act_on(const FoundElement& element, ElementAction action) {
    const ControlType type = element.node.type;
    // Told to open a row, many programs open the one that is selected.
    const bool is_in_table = type == ControlType::tree_item || type == ControlType::data_item;
    if (action == ElementAction::invoke && is_in_table && !element.node.in_page)
        return click_at(TRY(lay_open(element)), 2);
    const bool is_pressed =
        (action == ElementAction::invoke &&
         (type == ControlType::button || type == ControlType::menu_item || type == ControlType::hyperlink)) ||
        (action == ElementAction::expand && only_opens_menu(element.node));
    if (is_pressed || !element.node.opener.path.empty()) {
        const auto shown = bring_into_sight(element);
        if (shown) return click_at(TRY(uncover(*shown)));
        if (!element.node.opener.path.empty()) return std::unexpected(shown.error());
    }
    // Qt's menus take a click only from a pointer that has moved since they opened.
    if (action == ElementAction::expand && type == ControlType::button && !element.node.in_page &&
        element.record.clickable())
        TRY(point_at(element));
    run_window().note_use(window_.id);
    const auto done = accessibility_.act(element.node.reference, action, time_to_act, stop_);
    // The branches of Qt's trees open only as they do for a person.
    const bool is_branch = action == ElementAction::expand && type == ControlType::tree_item;
    if (done || done.error().kind != FailureKind::other || !is_branch || !element.record.clickable())
        return done;
    TRY(click_at(TRY(uncover(element))));
    return press("right");
}

} // namespace zizo
