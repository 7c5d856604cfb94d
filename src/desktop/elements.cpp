/*
 * Searches a window's accessibility tree for controls, and clicks them, works them or enters text
 * into them. Requests go through collect, which reads the tree, gives nameless fields the names of
 * the labels beside them and drops what doesn't match. find_elements ranks and numbers what is
 * left; find_best picks one of it for an action. After acting, wait_until reads the element again
 * to tell whether it took effect. find_elements leaves its result in run_.found, where
 * resolve_element_target looks up ids such as "u3", so an id holds until the next successful
 * search replaces that list.
 */
#include "desktop/elements.h"

#include "base/clock.h"
#include "base/text.h"
#include "desktop/app_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <set>

namespace zizo {

namespace {

// Cuts the texts of a record and also the texts that a query is compared with, so the two must
// stay the same: see has_in_texts.
constexpr std::size_t longest_text = 160;
constexpr Milliseconds time_to_act = 3s, time_to_show = 1500ms, time_to_open = 5s;
// Firefox can crash when its controls are read while one of its lists opens or closes.
constexpr Milliseconds time_to_settle = 250ms;

// One pair serves two tables that are read in opposite directions: role_words from type to word,
// role_filters from word to type.
struct Role {
    ControlType type;
    std::string_view word;
};

constexpr Role role_words[] = {
    {ControlType::button, "button"},
    {ControlType::calendar, "calendar"},
    {ControlType::check_box, "checkbox"},
    {ControlType::combo_box, "combobox"},
    {ControlType::edit, "edit"},
    {ControlType::hyperlink, "link"},
    {ControlType::image, "image"},
    {ControlType::list_item, "listitem"},
    {ControlType::list, "list"},
    {ControlType::menu, "menu"},
    {ControlType::menu_bar, "menubar"},
    {ControlType::menu_item, "menuitem"},
    {ControlType::progress_bar, "progressbar"},
    {ControlType::radio_button, "radio"},
    {ControlType::scroll_bar, "scrollbar"},
    {ControlType::slider, "slider"},
    {ControlType::spinner, "spinner"},
    {ControlType::status_bar, "statusbar"},
    {ControlType::tab, "tab"},
    {ControlType::tab_item, "tabitem"},
    {ControlType::text, "text"},
    {ControlType::tool_bar, "toolbar"},
    {ControlType::tool_tip, "tooltip"},
    {ControlType::tree, "tree"},
    {ControlType::tree_item, "treeitem"},
    {ControlType::custom, "custom"},
    {ControlType::group, "group"},
    {ControlType::thumb, "thumb"},
    {ControlType::data_grid, "datagrid"},
    {ControlType::data_item, "dataitem"},
    {ControlType::document, "document"},
    {ControlType::split_button, "splitbutton"},
    {ControlType::window, "window"},
    {ControlType::pane, "pane"},
    {ControlType::header, "header"},
    {ControlType::header_item, "headeritem"},
    {ControlType::table, "table"},
    {ControlType::title_bar, "titlebar"},
    {ControlType::separator, "separator"},
};

// What the model may call them. "tab" means the tabs, not the bar that holds them.
constexpr Role role_filters[] = {
    {ControlType::button, "button"},
    {ControlType::check_box, "check"},
    {ControlType::check_box, "checkbox"},
    {ControlType::combo_box, "combo"},
    {ControlType::combo_box, "combobox"},
    {ControlType::combo_box, "dropdown"},
    {ControlType::edit, "edit"},
    {ControlType::edit, "input"},
    {ControlType::edit, "field"},
    {ControlType::edit, "textbox"},
    {ControlType::hyperlink, "link"},
    {ControlType::hyperlink, "hyperlink"},
    {ControlType::image, "image"},
    {ControlType::list_item, "item"},
    {ControlType::list_item, "listitem"},
    {ControlType::list, "list"},
    {ControlType::menu, "menu"},
    {ControlType::menu_item, "menuitem"},
    {ControlType::radio_button, "radio"},
    {ControlType::radio_button, "radiobutton"},
    {ControlType::slider, "slider"},
    {ControlType::tab_item, "tab"},
    {ControlType::tab_item, "tabitem"},
    {ControlType::text, "text"},
    {ControlType::text, "label"},
    {ControlType::tree_item, "treeitem"},
    {ControlType::data_item, "cell"},
    {ControlType::data_item, "dataitem"},
    {ControlType::document, "editor"},
    {ControlType::document, "document"},
    {ControlType::split_button, "splitbutton"},
    {ControlType::window, "window"},
};

// The words in the table are lower case, so only the argument has to be lowered: "Dropdown" gives
// combo_box. An unknown word isn't an error; collect then asks for no particular type.
std::optional<ControlType> type_for(std::string_view role) {
    const auto* found = std::ranges::find(role_filters, lower_case(role), &Role::word);
    if (found == std::end(role_filters)) return std::nullopt;
    return found->type;
}

// Used by collect when there is neither a query nor a role and the caller didn't ask for
// everything.
const std::vector<ControlType> interactive_types{
    ControlType::button,    ControlType::check_box, ControlType::combo_box, ControlType::edit,
    ControlType::hyperlink, ControlType::list_item, ControlType::menu_item, ControlType::radio_button,
    ControlType::slider,    ControlType::spinner,   ControlType::tab,       ControlType::tab_item,
    ControlType::tree_item, ControlType::data_item, ControlType::document,  ControlType::split_button,
};

// Expects a query in lower case. The texts are cut just as record_of cuts them: a long name that
// was taken from a record ends in an ellipsis, and would not be found in the full text of its own
// node.
bool has_in_texts(const AccessibleNode& node, const std::string& lower_query) {
    const auto contains = [&](std::string_view text) {
        return lower_case(truncate_ellipsis_n(text, longest_text)).contains(lower_query);
    };
    return contains(node.name) || contains(node.value) || contains(node.id);
}

// Leaves the id unset, because find_elements numbers the records after ranking them.
ElementRecord record_of(const AccessibleNode& node) {
    ElementRecord record;
    record.role = word_for(node.type);
    record.name = truncate_ellipsis_n(node.name, longest_text);
    record.value = truncate_ellipsis_n(node.value, longest_text);
    record.automation_id = truncate_ellipsis_n(node.id, longest_text);
    if (node.has_value) record.actions.emplace_back("value");
    if (node.can_invoke) record.actions.emplace_back("invoke");
    if (node.can_toggle) record.actions.emplace_back("toggle");
    if (node.can_select) record.actions.emplace_back("select");
    if (node.can_expand) record.actions.emplace_back("expand");
    record.x = node.box.x;
    record.y = node.box.y;
    // A negative size would put the center and the place to click outside the element.
    record.w = std::max(node.box.width, 0);
    record.h = std::max(node.box.height, 0);
    record.enabled = node.enabled;
    record.offscreen = node.offscreen;
    // A radio button has a state even if it can't toggle. For other elements "checked" stays
    // unset, and elements_to_json leaves it out.
    if (node.can_toggle || node.type == ControlType::radio_button) record.checked = node.checked;
    return record;
}

// Labels end in a colon, and what opens a dialog in dots: nobody calls them so. Menus may add blanks.
std::string_view without_last_signs(std::string_view name) {
    // Blanks go first, or they would hide the sign at the end. The signs are tried once each in
    // this order, so "Save as...: " loses the colon and then the dots, and becomes "Save as".
    name = trim(name);
    for (const std::string_view sign : {":", "…", "..."})
        if (name.ends_with(sign)) name.remove_suffix(sign.size());
    return trim_end(name);
}

// The lowest score is the best. An exact match also starts with the query and so gets -40 - 15 =
// -55. Even disabled and off screen it has -55 + 30 = -25, which still beats a visible, enabled
// element that merely starts with the query and can be invoked: -15 - 5 = -20.
int match_score(const std::string& lower_query, const ElementRecord& record) {
    int score = 0;
    const std::string name = lower_case(without_last_signs(record.name));
    if (!lower_query.empty() && name == lower_query) score -= 40;
    if (!lower_query.empty() && name.starts_with(lower_query)) score -= 15;
    if (record.offscreen) score += 20;
    if (!record.enabled) score += 10;
    // Being able to expand alone earns nothing; one other action is enough for the bonus, and
    // further ones add nothing to it.
    if (std::ranges::any_of(record.actions, [](std::string_view action) { return action != "expand"; }))
        score -= 5;
    return score;
}

// The sum of both differences, so (10, 20) and (13, 16) are 3 + 4 = 7 apart. Widening before the
// subtraction keeps far coordinates from overflowing.
std::int64_t distance(Point one, Point other) {
    return std::abs(std::int64_t{one.x} - other.x) + std::abs(std::int64_t{one.y} - other.y);
}

// The parts of the answers of perform_action: the pattern that an element lacks, the start of a
// failure and the word for success.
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
        // The empty pattern of focus doesn't get into a message, since offers says yes to focus
        // for any element.
        break;
    }
    return {"", "could not focus", "focused"};
}

bool offers(const AccessibleNode& node, ElementAction action) {
    switch (action) {
    case ElementAction::invoke:
        return node.can_invoke;
    case ElementAction::toggle:
    case ElementAction::uncheck:
        return node.can_toggle;
    // A radio button can be checked without the toggle pattern, but not unchecked or toggled:
    // those need can_toggle.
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
        // A radio button's mark answers both ways. For the rest, selected and expanded count only
        // when they are set; otherwise the answer is none, not no. perform_action compares with
        // true, so it treats no and none alike.
        if (node.type == ControlType::radio_button) return node.checked;
        return node.selected ? std::optional(true) : std::nullopt;
    case ElementAction::expand:
        return node.expanded ? std::optional(true) : std::nullopt;
    default:
        return std::nullopt;
    }
}

// Serves is_field and is also the list of types that add_labelled_fields asks for, so a type added
// here is searched for as well.
const std::vector<ControlType> field_types{ControlType::edit, ControlType::combo_box, ControlType::spinner,
                                           ControlType::slider};

bool is_field(ControlType type) { return std::ranges::find(field_types, type) != field_types.end(); }

// A button of a tool bar may call itself a check box, but shows no text.
bool may_be_label(const AccessibleNode& node) {
    if (node.type == ControlType::text) return true;
    // The shape tells whether there is text beside the mark: 120 by 20 counts as a line with a
    // label, 24 by 24 as a mere button.
    return (node.type == ControlType::check_box || node.type == ControlType::radio_button) &&
           node.box.width > 2 * node.box.height;
}

// Most programs call a drop-down list by what is chosen in it.
bool lacks_own_name(const AccessibleNode& field) {
    // A list with both name and value "Arial" counts as nameless. So does one with an empty value,
    // because its name may then be the choice. A name that differs from the value is taken to be
    // its own.
    if (field.type == ControlType::combo_box && (field.value.empty() || field.value == field.name))
        return true;
    return field.name.empty() && is_field(field.type);
}

bool takes_value(const AccessibleNode& node) {
    // These may have a value too, so they must be ruled out before has_value is looked at. A
    // calendar does pass below, which lets set_value answer with its own advice about dates.
    if (node.type == ControlType::progress_bar || node.type == ControlType::scroll_bar) return false;
    return node.has_value || is_field(node.type) || node.type == ControlType::document ||
           node.type == ControlType::calendar;
}

bool is_row(ControlType type) {
    return type == ControlType::list_item || type == ControlType::tree_item || type == ControlType::data_item;
}

bool is_in_sight(const AccessibleNode& node) { return !node.offscreen && !node.box.empty(); }

// How far a text is from the field that it stands before or above; none: it belongs to something else.
std::optional<std::int64_t> distance_of_label(const Rect& label, const Rect& field) {
    // A text before the field scores its gap, one above it 500 more. For a field at x 200, y 100,
    // a label that ends at x 190 on the same line scores 10, and one that ends at y 98 above it
    // scores 502. So a label beside the field normally wins over one above.
    constexpr std::int64_t overlap = 4, farthest_before = 500, farthest_above = 30, indent = 40;
    const std::int32_t middle = label.y + label.height / 2;
    const std::int64_t before = field.x - label.right(), above = field.y - label.bottom();
    // The middle of the label must lie within the height of the field, which keeps labels of
    // neighbouring lines out. An overlap of up to 4 is allowed and counts as 0.
    if (middle >= field.y && middle < field.bottom() && before >= -overlap && before <= farthest_before)
        return std::max<std::int64_t>(before, 0);
    const bool begins_there = label.x >= field.x - indent && label.x < field.right();
    if (begins_there && above >= -overlap && above <= farthest_above) return farthest_before + above;
    return std::nullopt;
}

// People click a check box on its mark: some programs leave the rest of its line without effect.
Point place_to_click(const FoundElement& element) {
    const ControlType type = element.node.type;
    const ElementRecord& record = element.record;
    const bool has_mark = type == ControlType::check_box || type == ControlType::radio_button;
    // A box at (100, 50) of 200 by 20 is wider than 2 * 20, so the click goes to (110, 60), the
    // middle of the square at its left end. A box of 20 by 20 is all mark and is clicked in its
    // center.
    if (!has_mark || record.w <= 2 * record.h) return record.center();
    return {record.x + record.h / 2, record.y + record.h / 2};
}

std::unexpected<Failure> stopped() { return fail("Stopped.", FailureKind::stopped); }

// In a spreadsheet "select all" means the whole sheet. What is typed replaces the cell's content; Delete
// takes away what the program proposes to add to it.
Result<> type_into_cell(Keyboard& keyboard, std::string_view text, std::stop_token stop) {
    // A tab or a line break would finish the cell and put the rest into another one. This is
    // checked before the first key, so a refused text changes nothing.
    if (text.find_first_of("\t\n") != text.npos) return fail("a cell takes no tabs or line breaks");
    TRY(keyboard.type_unicode_text(text, std::move(stop)));
    TRY(keyboard.press_key_combo("delete"));
    // Enter ends the editing; until then the program has not taken over the content.
    return keyboard.press_key_combo("enter");
}

} // namespace

std::string_view word_for(ControlType type) {
    const auto* found = std::ranges::find(role_words, type, &Role::type);
    return found == std::end(role_words) ? "control" : found->word;
}

// A limit of 0 is treated as 1. An empty result is a success here, unlike in find_best.
Result<std::vector<ElementRecord>> Elements::find_elements(const ElementQuery& query, std::stop_token stop) {
    const std::size_t limit = std::max<std::size_t>(query.limit, 1);
    // Three times as many as wanted are gathered, so that the ranking has a choice: for a limit of
    // 10 the best 10 of about 30 are kept, rather than the first 10 of the tree.
    auto candidates = TRY(collect(query, limit * 3, stop));
    const std::string wanted = lower_case(without_last_signs(query.query));
    // The sort is stable, so elements with equal scores stay in the order in which collect
    // returned them.
    std::ranges::stable_sort(candidates, {},
                             [&](const FoundElement& each) { return match_score(wanted, each.record); });

    if (candidates.size() > limit) candidates.resize(limit);
    std::vector<ElementRecord> records;
    for (FoundElement& candidate : candidates) {
        // Numbered after sorting and cutting, so "u1" is the best match. The id is set on the
        // candidate before the copy is made, because run_.found and the returned records must
        // agree on it.
        candidate.record.id = fmt::format("u{}", records.size() + 1);
        records.push_back(candidate.record);
    }
    // Reached only if the search succeeded; after a failed one the ids of the last result remain
    // usable.
    run_.found = std::move(candidates);
    return records;
}

Result<ElementTarget> Elements::resolve_element_target(std::string_view id, std::string_view name,
                                                       std::string_view role) const {
    // An id wins over a name. The target also takes along the place in the window and the
    // reference, by which find_best tells the element from others of the same name.
    id = trim(id);
    name = trim(name);
    // An element without a name goes by its automation id, which has_in_texts searches too.
    for (const auto& [node, record, window, in_window] : run_.found)
        if (!id.empty() && record.id == id)
            return ElementTarget{record.name.empty() ? record.automation_id : record.name, record.role,
                                 in_window, node.reference};
    // Also the way out for an id that is no longer known, if a name came with it. Such a target
    // has no point, so only name and role decide.
    if (!name.empty()) return ElementTarget{std::string(name), std::string(trim(role)), std::nullopt};
    if (id.empty()) return fail("pass id (from find_elements) or name");
    return fail(fmt::format(
        "no element \"{}\" in the last find_elements result - call find_elements again (the window "
        "changed) or pass name",
        id));
}

// Only looks, and touches neither the element nor run_.found. The record has no id.
Result<ElementRecord> Elements::locate_element(const ElementTarget& target, std::stop_token stop) {
    auto found = TRY(find_best(target, Use::any, std::move(stop)));
    return std::move(found.record);
}

// ---- Actions

Result<Elements::Done> Elements::click(const ElementTarget& target, std::stop_token stop) {
    FoundElement element = TRY(find_best(target, Use::any, stop));
    if (!element.node.enabled) return fail("the element is disabled");
    const auto shown = bring_into_sight(element, stop);
    // Without a place to click, "invoke" is the way left. It isn't tried for an item that
    // something else has to open first.
    if (!shown) {
        // To "invoke" a row that nobody sees does nothing in most programs.
        if (!element.node.opener.path.empty() || !element.node.can_invoke || is_row(element.node.type))
            return std::unexpected(shown.error());
        TRY(accessibility_.act(element.node.reference, ElementAction::invoke, time_to_act, std::move(stop)));
        return Done{std::move(element.record), "invoked"};
    }
    TRY(click_at(*shown));
    // Built from the element as it was read last, since scrolling or opening a menu may have moved
    // it.
    Done done{shown->record, "clicked", {}, place_to_click(*shown)};
    const bool shows_a_mark =
        shown->node.type == ControlType::check_box || shown->node.type == ControlType::radio_button;
    // Only marks can be compared before and after the click. For other elements "changed" stays
    // unset, which means unknown rather than no.
    if (shows_a_mark)
        done.changed = wait_until(*shown, time_to_show, stop, [&](const AccessibleNode& node) {
                           return node.checked != shown->node.checked;
                       }).has_value();
    return done;
}

Result<Elements::Done> Elements::perform_action(const ElementTarget& target, ElementAction action,
                                                std::stop_token stop) {
    const FoundElement element = TRY(find_best(target, Use::any, stop));
    const ActionWords words = words_for(action);
    // The checks go from what the element can do, over whether it is enabled, to whether there is
    // anything left to do. Nothing is touched before all three have passed.
    if (!offers(element.node, action)) return fail(fmt::format("element has no {} pattern", words.pattern));
    // Keeps the kind of the failure, so that a caller can still tell a stop from an error.
    const auto failed = [&](const Failure& failure) {
        return fail(fmt::format("{}: {}", words.failed, failure.sentence), failure.kind);
    };
    // Most programs would say yes, and do nothing.
    if (!element.node.enabled) return failed({"the element is disabled"});
    // Saves the action and reports "changed" as false. A toggle has no such final state, so
    // is_done gives none and it goes on.
    if (is_done(element.node, action) == true)
        return Done{element.record, fmt::format("already {}", words.done), false};
    if (const auto done = act_on(element, action, stop); !done) return failed(done.error());

    // Only a check box that can toggle is trusted to show its state. If its mark stays as it was,
    // the action has failed; for other elements the change is merely left unknown.
    const bool is_marked = element.node.can_toggle && element.node.type == ControlType::check_box;
    // A toggle is judged against the state before it, the other actions against the state they aim
    // at.
    const auto holds = [&](const AccessibleNode& node) {
        return action == ElementAction::toggle ? node.checked != element.node.checked
                                               : is_done(node, action) == true;
    };
    Done done{element.record, std::string(words.done)};
    // Neither leaves a state in the node that could be waited for.
    if (action == ElementAction::invoke || action == ElementAction::focus) return done;
    if (wait_until(element, time_to_show, stop, holds))
        done.changed = true;
    else if (is_marked)
        return failed({fmt::format("it is still {}", element.node.checked ? "checked" : "unchecked")});
    return done;
}

// A program may run a whole dialog before it answers, and some are stuck for good when a key is pressed
// meanwhile. So menus and lists are opened, and their items clicked.
Result<> Elements::act_on(const FoundElement& element, ElementAction action, const std::stop_token& stop) {
    const ControlType type = element.node.type;
    const bool is_pressed = action == ElementAction::invoke &&
                            (type == ControlType::button || type == ControlType::menu_item ||
                             type == ControlType::hyperlink || type == ControlType::split_button);
    // Anything that lies behind an opener is clicked, whatever the action.
    if (is_pressed || !element.node.opener.path.empty()) {
        const auto shown = bring_into_sight(element, stop);
        if (shown) return click_at(*shown);
        // A plain button that can't be brought into sight goes on to the call below. An item
        // behind an opener doesn't.
        if (!element.node.opener.path.empty()) return std::unexpected(shown.error());
    }
    const auto done = accessibility_.act(element.node.reference, action, time_to_act, stop);
    // The branches of Qt's trees open only as they do for a person.
    const bool is_branch = action == ElementAction::expand && type == ControlType::tree_item;
    // Only a general failure leads to the click. A stop or another special kind is passed on, and
    // so is the failure of a branch that can't be clicked.
    if (done || done.error().kind != FailureKind::other || !is_branch || !element.record.clickable())
        return done;
    TRY(click_at(element));
    // The click puts the keyboard on the row, and the right arrow opens the branch there.
    return keyboard_.press_key_combo("right");
}

Result<> Elements::click_at(const FoundElement& element) {
    // Taken from the record, so the element must have been read recently: callers pass what
    // bring_into_sight or placed has just returned, or check clickable() first.
    const Point place = place_to_click(element);
    // If way_to fails, no click happens. Its result is kept until the click is over.
    const auto way = TRY(AgentWindow(windows_, run_).way_to(place, element.window));
    return mouse_.click_at(place);
}

// Returns the element as it is after scrolling or opening, with its new box. Use that one for the
// click, not the argument.
Result<FoundElement> Elements::bring_into_sight(FoundElement element, const std::stop_token& stop) {
    if (element.record.clickable()) return element;
    if (!element.node.opener.path.empty()) {
        // The copy merely carries the window and the opener's reference to look_again, which reads
        // the opener afresh.
        FoundElement opener = element;
        opener.node.reference = element.node.opener;
        auto found = look_again(opener, stop);
        if (!found) return fail("what opens it has gone");
        // The opener may itself lie behind another one, hence the recursion. For an entry of a
        // submenu, the menu is clicked first, then the submenu, and then the entry is waited for
        // below.
        TRY(click_at(TRY(bring_into_sight(std::move(*found), stop))));
    } else if (!accessibility_.show(element.node.reference, time_to_act, stop)) {
        return turn_wheel_to(std::move(element), stop);
    }
    if (auto shown = wait_until(element, time_to_show, stop, is_in_sight)) return std::move(*shown);
    // wait_until returns nothing both after a stop and when time runs out. Without this check a
    // stop would go on to turn the wheel.
    if (stop.stop_requested()) return stopped();
    return turn_wheel_to(std::move(element), stop);
}

// Where a program can't be asked to scroll. Over another row, which lies in the same list, the wheel does
// nothing else; over a field it would change its value.
Result<FoundElement> Elements::turn_wheel_to(FoundElement row, const std::stop_token& stop) {
    constexpr int most_turns = 60, lines_a_notch = 3, most_notches = 15;
    const auto out_of_reach = [] {
        return fail("the element is out of sight, and its program doesn't bring it into view");
    };
    if (!is_row(row.node.type)) return out_of_reach();
    // Only the columns are compared: both boxes are reduced to y 0 and height 1, so any shared
    // width counts. This keeps the wheel away from rows of the same type in a list further left or
    // right.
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
        // For a row at y 2000 and a visible one at y 200 with a height of 20, lines is 90, which
        // makes 30 notches, cut to 15. The next turn measures again. Dividing by at least 1 covers
        // an empty height.
        const int lines = (row.node.box.y - visible->box.y) / std::max(visible->box.height, 1);
        const int notches = std::clamp(lines / lines_a_notch, -most_notches, most_notches);
        const Point place = placed(*visible, row.window).record.center();
        const auto way = TRY(AgentWindow(windows_, run_).way_to(place, row.window));
        // A positive number scrolls up, so the sign is turned round for a row further down. With
        // fewer than three lines to go notches is 0, and one notch in the right direction is used
        // instead.
        TRY(mouse_.scroll(notches == 0 ? (lines < 0 ? 1 : -1) : -notches, place));
        auto now = wait_until(row, time_to_show, stop,
                              [&](const AccessibleNode& moved) { return moved.box.y != row.node.box.y; });
        // If the row didn't move, the list is at its end or ignores the wheel, and more turns
        // would not help.
        if (!now) break;
        if (is_in_sight(now->node)) return std::move(*now);
        // The next turn has to count from the new position.
        row = std::move(*now);
    }
    return out_of_reach();
}

// ---- Values

Result<Elements::Done> Elements::set_value(const ElementTarget& target, std::string_view text,
                                           std::stop_token stop) {
    FoundElement field = TRY(find_best(target, Use::takes_value, stop));
    // A click would not give it the keyboard, and the text would replace that of another field.
    if (!field.node.enabled) return fail("set value failed: the element is disabled");
    // A list without a value of its own is handled in one of two ways: text goes into the edit
    // field inside it, if there is one, otherwise an entry is chosen by clicking.
    if (field.node.type == ControlType::combo_box && !field.node.has_value) {
        auto written = text_field_in(field, stop);
        if (!written) return choose(field, text, stop);
        // The inner field was read without its label, so it takes over the name by which the list
        // was found.
        written->record.name = field.record.name;
        field = std::move(*written);
    }
    if (field.node.type == ControlType::calendar)
        return fail(
            "a date field takes no text at once - click its first part and enter the parts with type_text");
    // Comes after the switch to the inner field, so for such a list it is that field which is
    // checked.
    if (field.node.read_only) return fail("the field is read-only");

    // Many programs only notice a text that comes by keys, and leave their "OK" disabled without them.
    const bool is_typed = field.node.type == ControlType::edit && field.record.clickable();
    // Other fields with a value are set directly, and so is an edit field that can't be clicked
    // where it is. After a general failure the code goes on to the keyboard; other kinds, such as
    // a stop, end it here.
    if (field.node.has_value && !is_typed) {
        const auto now = accessibility_.set_value(field.node.reference, text, time_to_act, stop);
        if (now)
            return Done{field.record, fmt::format("value set (now \"{}\")", truncate_ellipsis_n(*now, 80)),
                        *now != field.node.value};
        if (now.error().kind != FailureKind::other)
            return fail("set value failed: " + now.error().sentence, now.error().kind);
    }
    // From here on "shown" is where to type and to look, while "field" keeps the name and the old
    // value for the answer. An element that was read again has lost a name lent by a label.
    const FoundElement shown = TRY(bring_into_sight(field, stop));
    const std::string how = TRY(enter(shown, text, stop));
    // Of a password only the number of its characters is to be seen.
    const std::size_t length = count_characters(text);
    const auto took_it = wait_until(shown, time_to_show, stop, [&](const AccessibleNode& node) {
        return node.value == text || (node.dots > 0 && node.dots == length);
    });
    // If there were 8 dots before and the new text has 8 characters, nothing shows whether it
    // changed, so that stays unknown.
    if (took_it && took_it->node.dots > 0)
        return Done{field.record,
                    fmt::format("entered the text via {}; the field shows {} dots", how, length),
                    field.node.dots != length ? std::optional(true) : std::nullopt};
    if (took_it)
        return Done{field.record, fmt::format("value set (now \"{}\")", truncate_ellipsis_n(text, 80)),
                    field.node.value != text};
    // The value isn't the text that was entered: the program may have reformatted it or refused
    // it. The answer quotes what the field shows now.
    const auto after = look_again(shown, stop);
    if (!after || after->node.value.empty())
        return Done{
            field.record,
            fmt::format("entered the text via {}, but the program doesn't tell what the field holds now - "
                        "verify from the screenshot",
                        how)};
    // An unchanged value is reported as unknown, not as no.
    const bool has_changed = after->node.value != field.node.value;
    return Done{field.record,
                fmt::format("entered the text via {}; it {} \"{}\"", how,
                            has_changed ? "now shows" : "still shows",
                            truncate_ellipsis_n(after->node.value, 80)),
                has_changed ? std::optional(true) : std::nullopt};
}

// Some lists also take what isn't in them.
std::optional<FoundElement> Elements::text_field_in(const FoundElement& list, const std::stop_token& stop) {
    auto fields =
        accessibility_.descendants(list.window, {.types = {ControlType::edit}, .hidden_too = false}, stop)
            .value_or(std::vector<AccessibleNode>());
    // The common part equals the field's box only if the field lies wholly inside the list, so a
    // field that merely touches it isn't taken.
    for (AccessibleNode& field : fields)
        if (is_in_sight(field) && !field.read_only && common_part(field.box, list.node.box) == field.box)
            return placed(std::move(field), list.window);
    return std::nullopt;
}

Result<std::string> Elements::enter(const FoundElement& field, std::string_view text,
                                    const std::stop_token& stop) {
    TRY(click_at(field));
    // Gives the program a moment to react to the click before the first key.
    if (!system_clock().sleep(120ms, stop)) return stopped();
    // Must come before "select all", which would take in the whole sheet.
    if (field.node.type == ControlType::data_item && field.node.has_value) {
        TRY(type_into_cell(keyboard_, text, stop));
        return "keystrokes";
    }
    // A document is exempt from the test; any other field must have the keyboard before its
    // content is selected and replaced.
    if (field.node.type != ControlType::document && !comes_to_have_keyboard(field, stop))
        return fail("set value failed: a click doesn't give the field the keyboard");
    TRY(keyboard_.press_key_combo("ctrl+a"));
    system_clock().sleep(40ms);
    if (text.empty()) { // to paste nothing leaves what is selected
        TRY(keyboard_.press_key_combo("delete"));
        return "keystrokes";
    }
    if (field.node.type == ControlType::spinner) { // the parts of a date in a page take no paste
        TRY(keyboard_.type_unicode_text(text, stop));
        return "keystrokes";
    }
    const auto entered = TRY(keyboard_.paste_or_type(text, stop));
    return entered == Keyboard::Entered::by_paste ? "paste" : "keystrokes";
}

// Itself, or the part of it that takes the text. Else "select all" would mean the whole page.
bool Elements::comes_to_have_keyboard(const FoundElement& field, const std::stop_token& stop) {
    // Asks for edit fields too, because a list or a spinner may hand the keyboard to an edit field
    // inside it.
    const Accessibility::Question question{.types = {field.node.type, ControlType::edit},
                                           .hidden_too = false};
    // An empty box would pass as lying inside any field, so it is ruled out first.
    const auto is_in_it = [&](const AccessibleNode& node) {
        return node.has_focus && (node.reference == field.node.reference ||
                                  (!node.box.empty() && common_part(node.box, field.node.box) == node.box));
    };
    const auto start = system_clock().steady_now();
    // Looks at least once, then about every 50 ms for up to time_to_show, since the focus may
    // follow the click late.
    do {
        const auto nodes = accessibility_.descendants(field.window, question, stop);
        if (nodes && std::ranges::any_of(*nodes, is_in_it)) return true;
    } while (system_clock().sleep(50ms, stop) && system_clock().steady_now() - start < time_to_show);
    return false;
}

// Decides in three steps: by the program, by the field that has the focus, and last by a process
// with a pseudo terminal whose window shows next to nothing in the tree.
bool Elements::types_into_terminal(const DesktopWindow& window, std::stop_token stop) {
    if (app_kind_for_exe(window.program) == AppKind::terminal) return true;
    const auto ask = [&](std::vector<ControlType> types, std::size_t enough) {
        const Accessibility::Question question{
            .types = std::move(types), .hidden_too = false, .enough = enough, .limit = 1s};
        return accessibility_.descendants(window.id, question, stop).value_or(std::vector<AccessibleNode>());
    };
    // The search may stop at two nodes, as that already proves there is more than a frame. A
    // window that draws its text itself offers fewer.
    constexpr std::size_t all = 2500, more_than_a_frame = 2;
    const auto fields = ask({ControlType::document, ControlType::edit}, all);
    const auto field = std::ranges::find_if(fields, &AccessibleNode::has_focus);
    // Where a page draws the terminal, the field that takes its keys is called so.
    if (field != fields.end()) return field->is_terminal || field->name.starts_with("Terminal ");
    return holds_pseudo_terminal(window.process) && ask({}, more_than_a_frame).size() < more_than_a_frame;
}

Result<Elements::Done> Elements::choose(const FoundElement& list, std::string_view text,
                                        const std::stop_token& stop) {
    // The whole text must agree, apart from case and outer blanks: "red" chooses "Red", but not
    // "Dark red".
    const auto is_meant = [wanted = lower_case(trim(text))](const AccessibleNode& node) {
        return lower_case(trim(node.name)) == wanted;
    };
    if (lower_case(trim(list.node.value)) == lower_case(trim(text)))
        return Done{list.record, fmt::format("\"{}\" is chosen already", text), false};
    // Some programs tell only the texts in their lists, and the same text may stand elsewhere.
    const Accessibility::Question entries{
        .types = {ControlType::list_item, ControlType::menu_item, ControlType::text}, .hidden_too = false};
    // What is in sight before the list opens. It must be gathered before the click, so that only
    // what the click brought up counts as an entry.
    std::set<std::string> seen;
    const auto come_into_sight = [&] {
        auto nodes =
            accessibility_.descendants(list.window, entries, stop).value_or(std::vector<AccessibleNode>());
        std::erase_if(nodes, [&](const AccessibleNode& node) {
            return !is_in_sight(node) || seen.contains(node.reference.program + node.reference.path);
        });
        return nodes;
    };
    for (const AccessibleNode& node : come_into_sight())
        seen.insert(node.reference.program + node.reference.path);
    TRY(click_at(TRY(bring_into_sight(list, stop))));

    // A set, so an entry that is read in several rounds is named once in the message.
    std::set<std::string> offered;
    const auto start = system_clock().steady_now();
    while (system_clock().steady_now() - start < time_to_open) {
        if (!system_clock().sleep(time_to_settle, stop)) return stopped();
        for (AccessibleNode& entry : come_into_sight()) {
            offered.insert(fmt::format("\"{}\"", truncate_ellipsis_n(entry.name, 80)));
            if (!is_meant(entry)) continue;
            TRY(click_at(placed(std::move(entry), list.window)));
            if (!system_clock().sleep(time_to_settle, stop)) return stopped();
            // The choice may show as the name or as the value of the list, so both are compared.
            const bool is_chosen =
                wait_until(list, time_to_show, stop, [&](const AccessibleNode& now) {
                    return is_meant(now) || lower_case(trim(now.value)) == lower_case(trim(text));
                }).has_value();
            if (is_chosen) return Done{list.record, fmt::format("chose \"{}\"", text), true};
            return Done{list.record,
                        fmt::format("clicked \"{}\" in the list, but the program doesn't tell what is chosen "
                                    "now - verify from the screenshot",
                                    text),
                        std::nullopt};
        }
        // Entries may come in bit by bit, so a missing one gets until time_to_show. While nothing
        // at all has appeared, the loop waits for the full time_to_open.
        if (!offered.empty() && system_clock().steady_now() - start > time_to_show) break;
    }
    if (offered.empty()) return fail("a click doesn't open the list"); // so Escape would close its dialog
    TRY(keyboard_.press_key_combo("esc"));
    return fail(fmt::format("the list has no entry \"{}\" in sight - it offers {}", text,
                            truncate_ellipsis_n(fmt::format("{}", fmt::join(offered, ", ")), 1000)));
}

// ---- Finding

Result<std::vector<FoundElement>> Elements::collect(const ElementQuery& query, std::size_t enough,
                                                    std::stop_token stop) {
    const std::string wanted = lower_case(trim(query.query));
    // A role counts as asking for everything, so that interactive_types doesn't narrow the search
    // further.
    const bool include_all = query.include_all || !query.role.empty();
    Accessibility::Question question;
    if (const auto type = type_for(query.role))
        question.types = {*type};
    else if (wanted.empty() && !include_all)
        question.types = interactive_types;
    // Without a query, a field passes even if it has no text at all: name_by_labels may still find
    // it a name.
    const auto fits = [&wanted](const AccessibleNode& node) {
        if (!wanted.empty()) return has_in_texts(node, wanted);
        return is_field(node.type) || !node.name.empty() || !node.value.empty() || !node.id.empty();
    };
    question.wanted = fits;
    // Hidden elements are read only when a text narrows them down.
    question.hidden_too = !wanted.empty();
    question.enough = enough;

    const WindowId window = TRY(AgentWindow(windows_, run_).window_to_read());
    auto nodes = accessibility_.descendants(window, question, stop);
    if (!nodes) return fail("tree walk failed: " + nodes.error().sentence, nodes.error().kind);
    // With a query, the extra search for labelled fields is made only if no field has matched by
    // itself.
    if (wanted.empty())
        name_by_labels(window, *nodes, stop);
    else if (std::ranges::none_of(*nodes, is_field, &AccessibleNode::type))
        add_labelled_fields(window, question, *nodes, stop);
    // Filters once more, because names and values have changed since the tree was read: the fields
    // added by their labels were not yet compared with the query. What still has no text is kept
    // only if it is in sight.
    std::erase_if(*nodes, [&](const AccessibleNode& node) {
        const bool says_nothing = node.name.empty() && node.value.empty() && node.id.empty();
        return !fits(node) || (says_nothing && !is_in_sight(node));
    });
    std::vector<FoundElement> candidates;
    for (AccessibleNode& node : *nodes)
        candidates.push_back(placed(std::move(node), window));
    return candidates;
}

// The text that was found may be that of a field without a name.
void Elements::add_labelled_fields(WindowId window, Accessibility::Question question,
                                   std::vector<AccessibleNode>& nodes, const std::stop_token& stop) {
    // Looking at the first type is enough, since collect sets at most one type when there is a
    // query.
    const bool only_other_types = !question.types.empty() && !is_field(question.types.front());
    const bool has_label = std::ranges::any_of(nodes, may_be_label);
    // Without a type, one of the hits must look like a label, or there is no field to look for. If
    // a type of field was asked for, the label itself was filtered out, so the search goes on
    // without one.
    if (only_other_types || (question.types.empty() && !has_label)) return;
    if (question.types.empty()) question.types = field_types;
    // Replaces the comparison with the query, which a nameless field could not pass. collect makes
    // that comparison after the fields have got their names.
    question.wanted = lacks_own_name;
    question.hidden_too = false;
    auto fields = accessibility_.descendants(window, question, stop);
    if (!fields) return;
    name_by_labels(window, *fields, stop);
    std::ranges::move(*fields, std::back_inserter(nodes));
}

// Many forms only put a text, or a check box that switches the field on, beside it.
void Elements::name_by_labels(WindowId window, std::vector<AccessibleNode>& nodes,
                              const std::stop_token& stop) {
    const auto lacks_name = [](const AccessibleNode& node) {
        return lacks_own_name(node) && is_in_sight(node);
    };
    // Spares a second reading of the tree when no field needs a name.
    if (std::ranges::none_of(nodes, lacks_name)) return;
    const auto labels = accessibility_.descendants(
        window,
        {.types = {ControlType::text, ControlType::check_box, ControlType::radio_button},
         .wanted = [](const AccessibleNode& node) { return !is_blank(node.name); },
         .hidden_too = false,
         .enough = 3 * nodes.size() + 100, // they stand near the fields, also in the tree
         .limit = 2s},
        stop);
    if (!labels) return;
    for (AccessibleNode& field : nodes) {
        if (!lacks_name(field)) continue;
        // What a list in a row of settings shows beside its own name is what is chosen.
        std::vector<std::string_view> shown;
        for (const AccessibleNode& label : *labels)
            if (!label.offscreen && common_part(label.box, field.box) == label.box)
                shown.push_back(label.name);
        // A list named "Theme" that shows "Theme" and "Dark" keeps its name and gets the value
        // "Dark".
        if (shown.size() > 1 && shown.front() == field.name) {
            field.value = shown.back();
            continue;
        }
        const AccessibleNode* nearest = nullptr;
        for (const AccessibleNode& label : *labels) {
            const auto distance = distance_of_label(label.box, field.box);
            if (label.offscreen || !may_be_label(label) || !distance) continue;
            // Only a strictly smaller distance replaces the nearest one, so of two equally near
            // labels the first is kept.
            if (!nearest || *distance < *distance_of_label(nearest->box, field.box)) nearest = &label;
        }
        if (!nearest || nearest->name == field.name) continue;
        // What stood in the name of a list was its choice. With the label "Font", name "Arial"
        // becomes name "Font" and value "Arial".
        if (!field.name.empty()) field.value = std::move(field.name);
        field.name = nearest->name;
    }
}

// Among all that match, never only among the first ones: in a long list every row may have its own "Delete".
Result<FoundElement> Elements::find_best(const ElementTarget& target, Use use, std::stop_token stop) {
    // The limit of 0 has no effect here, as collect takes its bound as a separate argument.
    const ElementQuery query{target.name, target.role, 0, true};
    auto candidates = TRY(collect(query, Accessibility::Question().enough, std::move(stop)));
    if (candidates.empty())
        return fail(
            fmt::format("no element named \"{}\" in the foreground window (it may have changed - call "
                        "find_elements again)",
                        target.name));
    const std::string wanted = lower_case(without_last_signs(target.name));
    // The parts are compared from left to right, and false comes before true. First comes what can
    // take a value, if that is needed, then the very node of the target, then the nearest place,
    // then the score. If the tree was rebuilt and the target was at (300, 120), a "Delete" at
    // (300, 124) with distance 4 beats the one at (300, 152) with 32.
    const auto rank = [&](const FoundElement& each) {
        return std::tuple(
            use == Use::takes_value && !takes_value(each.node), each.node.reference != target.reference,
            target.point ? distance(each.in_window, *target.point) : 0, match_score(wanted, each.record),
            each.node.type == ControlType::text,          // a label has the name of its field
            use == Use::any && is_field(each.node.type)); // and a check box that of the one it switches on
    };
    // There is at least one candidate, as the empty case has returned above. Of equal ones the
    // first is taken.
    FoundElement best = std::move(*std::ranges::min_element(candidates, {}, rank));
    // As this comes first in the rank, a best one that takes no value means that none of them
    // does.
    if (use == Use::takes_value && !takes_value(best.node))
        return fail(fmt::format("\"{}\" is a {} and takes no text - find_elements lists the fields",
                                best.record.name, best.record.role));
    return best;
}

FoundElement Elements::placed(AccessibleNode node, WindowId window) {
    // Must be made before the node is moved away below.
    ElementRecord record = record_of(node);
    const Rect place = windows_.rect(window).value_or(Rect{});
    // Relative to the window, so it still fits after the window has moved: a center at (500, 400)
    // in a window at (300, 100) gives (200, 300).
    const Point in_window{record.center().x - place.x, record.center().y - place.y};
    return {std::move(node), std::move(record), window, in_window};
}

// Finds the same node by its reference, whatever its name or place is now. None means that it has
// gone or that the tree could not be read.
std::optional<FoundElement> Elements::look_again(const FoundElement& element, const std::stop_token& stop) {
    const Accessibility::Question question{
        .wanted = [&](const AccessibleNode& node) { return node.reference == element.node.reference; },
        .enough = 1};
    auto nodes = accessibility_.descendants(element.window, question, stop);
    if (!nodes || nodes->empty()) return std::nullopt;
    return placed(std::move(nodes->front()), element.window);
}

// Reads at least once, then about every 50 ms, and returns the element in the state that satisfied
// the condition. None covers running out of time, a stop and an element that has gone; a caller
// that must tell them apart has to ask the stop token itself.
std::optional<FoundElement> Elements::wait_until(const FoundElement& element, Milliseconds limit,
                                                 const std::stop_token& stop,
                                                 const std::function<bool(const AccessibleNode&)>& holds) {
    const auto start = system_clock().steady_now();
    do {
        auto now = look_again(element, stop);
        if (now && holds(now->node)) return now;
    } while (system_clock().sleep(50ms, stop) && system_clock().steady_now() - start < limit);
    return std::nullopt;
}

Json elements_to_json(const std::vector<ElementRecord>& records) {
    Json list = Json::array();
    for (const ElementRecord& record : records) {
        Json element{{"id", record.id},
                     {"role", record.role},
                     {"name", record.name},
                     {"x", record.x},
                     {"y", record.y},
                     {"w", record.w},
                     {"h", record.h},
                     {"enabled", record.enabled},
                     {"offscreen", record.offscreen},
                     {"can", record.actions}};
        // These three are left out when there is nothing to tell: a missing "checked" means that
        // the element has no such state, not that it is off.
        if (record.checked) element["checked"] = *record.checked;
        if (!record.value.empty()) element["value"] = record.value;
        if (!record.automation_id.empty()) element["automation_id"] = record.automation_id;
        list.push_back(std::move(element));
    }
    return list;
}

// Takes the first character rather than the first byte, so a letter of several bytes isn't torn
// apart. An empty text stays empty.
std::string capitalize_first(std::string_view text) {
    const std::string_view first = first_characters(text, 1);
    return upper_case(first).append(text.substr(first.size()));
}

} // namespace zizo
