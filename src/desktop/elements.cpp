#include "desktop/elements.h"

#include "base/clock.h"
#include "base/text.h"
#include "desktop/app_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <functional>

namespace zizo {

namespace {

constexpr std::size_t longest_text = 160;
constexpr Milliseconds time_to_act = 3s;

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

std::optional<ControlType> type_for(std::string_view role) {
    const auto* found = std::ranges::find(role_filters, lower_case(role), &Role::word);
    if (found == std::end(role_filters)) return std::nullopt;
    return found->type;
}

const std::vector<ControlType> interactive_types{
    ControlType::button,    ControlType::check_box, ControlType::combo_box,    ControlType::edit,
    ControlType::hyperlink, ControlType::list_item, ControlType::menu_item,    ControlType::radio_button,
    ControlType::slider,    ControlType::tab,       ControlType::tab_item,     ControlType::tree_item,
    ControlType::data_item, ControlType::document,  ControlType::split_button,
};

bool has_in_texts(const AccessibleNode& node, const std::string& lower_query) {
    const auto contains = [&](std::string_view text) {
        return lower_case(truncate_ellipsis_n(text, longest_text)).contains(lower_query);
    };
    return contains(node.name) || contains(node.value) || contains(node.id);
}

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
    record.w = std::max(node.box.width, 0);
    record.h = std::max(node.box.height, 0);
    record.enabled = node.enabled;
    record.offscreen = node.offscreen;
    return record;
}

// Labels end in a colon, and what opens a dialog in dots: nobody calls them so. Menus may add blanks.
std::string_view without_last_signs(std::string_view name) {
    name = trim(name);
    for (const std::string_view sign : {":", "…", "..."})
        if (name.ends_with(sign)) name.remove_suffix(sign.size());
    return trim_end(name);
}

int match_score(const std::string& lower_query, const ElementRecord& record) {
    int score = 0;
    const std::string name = lower_case(without_last_signs(record.name));
    if (!lower_query.empty() && name == lower_query) score -= 40;
    if (!lower_query.empty() && name.starts_with(lower_query)) score -= 15;
    if (record.offscreen) score += 20;
    if (!record.enabled) score += 10;
    if (std::ranges::any_of(record.actions, [](std::string_view action) { return action != "expand"; }))
        score -= 5;
    return score;
}

std::int64_t distance(Point one, Point other) {
    return std::abs(std::int64_t{one.x} - other.x) + std::abs(std::int64_t{one.y} - other.y);
}

struct ActionWords {
    std::string_view pattern, failed, done;
};

ActionWords words_for(ElementAction action) {
    switch (action) {
    case ElementAction::invoke:
        return {"Invoke", "invoke failed", "invoked"};
    case ElementAction::toggle:
        return {"Toggle", "toggle failed", "toggled"};
    case ElementAction::select:
        return {"SelectionItem", "select failed", "selected"};
    case ElementAction::expand:
        return {"ExpandCollapse", "expand failed", "expanded"};
    case ElementAction::focus:
        break;
    }
    return {"", "could not focus", "focused"};
}

bool offers(const AccessibleNode& node, ElementAction action) {
    switch (action) {
    case ElementAction::invoke:
        return node.can_invoke;
    case ElementAction::toggle:
        return node.can_toggle;
    case ElementAction::select:
        return node.can_select;
    case ElementAction::expand:
        return node.can_expand;
    case ElementAction::focus:
        break;
    }
    return true;
}

// In a spreadsheet "select all" means the whole sheet. What is typed replaces the cell's content; Delete
// takes away what the program proposes to add to it.
Result<> type_into_cell(Keyboard& keyboard, std::string_view text, std::stop_token stop) {
    if (text.find_first_of("\t\n") != text.npos) return fail("a cell takes no tabs or line breaks");
    TRY(keyboard.type_unicode_text(text, std::move(stop)));
    TRY(keyboard.press_key_combo("delete"));
    return keyboard.press_key_combo("enter");
}

} // namespace

std::string_view word_for(ControlType type) {
    const auto* found = std::ranges::find(role_words, type, &Role::type);
    return found == std::end(role_words) ? "control" : found->word;
}

Result<std::vector<ElementRecord>> Elements::find_elements(const ElementQuery& query, std::stop_token stop) {
    const std::size_t limit = std::max<std::size_t>(query.limit, 1);
    auto candidates = TRY(collect(query, limit * 3, stop));
    const std::string wanted = lower_case(without_last_signs(query.query));
    std::ranges::stable_sort(candidates, {},
                             [&](const FoundElement& each) { return match_score(wanted, each.record); });

    if (candidates.size() > limit) candidates.resize(limit);
    std::vector<ElementRecord> records;
    for (FoundElement& candidate : candidates) {
        candidate.record.id = fmt::format("u{}", records.size() + 1);
        records.push_back(candidate.record);
    }
    run_.found = std::move(candidates);
    return records;
}

Result<ElementTarget> Elements::resolve_element_target(std::string_view id, std::string_view name,
                                                       std::string_view role) const {
    id = trim(id);
    name = trim(name);
    for (const auto& [node, record, in_window] : run_.found)
        if (!id.empty() && record.id == id)
            return ElementTarget{record.name.empty() ? record.automation_id : record.name, record.role,
                                 in_window, node.reference};
    if (!name.empty()) return ElementTarget{std::string(name), std::string(trim(role)), std::nullopt};
    if (id.empty()) return fail("pass id (from find_elements) or name");
    return fail(fmt::format(
        "no element \"{}\" in the last find_elements result - call find_elements again (the window "
        "changed) or pass name",
        id));
}

Result<ElementRecord> Elements::locate_element(const ElementTarget& target, std::stop_token stop) {
    auto found = TRY(find_best(target, std::move(stop)));
    return std::move(found.record);
}

Result<Elements::Done> Elements::perform_action(const ElementTarget& target, ElementAction action,
                                                std::stop_token stop) {
    auto found = TRY(find_best(target, stop));
    const ActionWords words = words_for(action);
    if (!offers(found.node, action)) return fail(fmt::format("element has no {} pattern", words.pattern));
    if (const auto done = act_on(found, action, stop); !done)
        return fail(fmt::format("{}: {}", words.failed, done.error().sentence), done.error().kind);
    return Done{std::move(found.record), std::string(words.done)};
}

Result<> Elements::act_on(const FoundElement& element, ElementAction action, std::stop_token stop) {
    if (!element.node.enabled)
        return fail("the element is disabled"); // most programs would say yes, and do nothing
    const auto done = accessibility_.act(element.node.reference, action, time_to_act, std::move(stop));
    // The branches of Qt's trees open only as they do for a person.
    const bool is_branch = action == ElementAction::expand && element.node.type == ControlType::tree_item;
    if (done || done.error().kind != FailureKind::other || !is_branch || !element.record.clickable())
        return done;
    TRY(mouse_.click_at(element.record.center()));
    return keyboard_.press_key_combo("right");
}

Result<Elements::Done> Elements::set_value(const ElementTarget& target, std::string_view text,
                                           std::stop_token stop) {
    auto found = TRY(find_best(target, stop));
    if (!found.node.has_value) return fail("element has no Value pattern");
    if (found.node.read_only) return fail("the field is read-only");
    const auto now = accessibility_.set_value(found.node.reference, text, time_to_act, stop);
    if (!now) return fail("set value failed: " + now.error().sentence, now.error().kind);
    return Done{std::move(found.record),
                fmt::format("value set (now \"{}\")", truncate_ellipsis_n(*now, 80))};
}

Result<std::string> Elements::set_value_by_keys(std::string_view text, const ElementRecord& field,
                                                std::stop_token stop) {
    TRY(mouse_.click_at(field.center()));
    if (!system_clock().sleep(120ms, stop)) return fail("Stopped.", FailureKind::stopped);
    if (field.role == word_for(ControlType::data_item) && std::ranges::count(field.actions, "value") > 0) {
        TRY(type_into_cell(keyboard_, text, std::move(stop)));
        return "keystrokes";
    }
    TRY(keyboard_.press_key_combo("ctrl+a"));
    system_clock().sleep(40ms);
    if (text.empty()) { // to paste nothing leaves what is selected
        TRY(keyboard_.press_key_combo("delete"));
        return "keystrokes";
    }
    const auto entered = TRY(keyboard_.paste_or_type(text, std::move(stop)));
    return entered == Keyboard::Entered::by_paste ? "paste" : "keystrokes";
}

bool Elements::types_into_terminal(const DesktopWindow& window, std::stop_token stop) {
    if (app_kind_for_exe(window.program) == AppKind::terminal) return true;
    const auto ask = [&](std::vector<ControlType> types, std::size_t enough) {
        const Accessibility::Question question{
            .types = std::move(types), .hidden_too = false, .enough = enough, .limit = 1s};
        return accessibility_.descendants(window.id, question, stop).value_or(std::vector<AccessibleNode>());
    };
    constexpr std::size_t all = 2500, more_than_a_frame = 2;
    const auto fields = ask({ControlType::document, ControlType::edit}, all);
    const auto field = std::ranges::find_if(fields, &AccessibleNode::has_focus);
    // Where a page draws the terminal, the field that takes its keys is called so.
    if (field != fields.end()) return field->is_terminal || field->name.starts_with("Terminal ");
    return holds_pseudo_terminal(window.process) && ask({}, more_than_a_frame).size() < more_than_a_frame;
}

Result<WindowId> Elements::window_in_front(std::stop_token stop) {
    if (windows_.foreground() == 0) return fail("no foreground window");
    TRY(AgentWindow(windows_, run_).ensure_app_in_front(std::move(stop)));
    return windows_.foreground();
}

Result<std::vector<FoundElement>> Elements::collect(const ElementQuery& query, std::size_t enough,
                                                    std::stop_token stop) {
    const std::string wanted = lower_case(trim(query.query));
    const bool include_all = query.include_all || !query.role.empty();
    Accessibility::Question question;
    if (const auto type = type_for(query.role))
        question.types = {*type};
    else if (wanted.empty() && !include_all)
        question.types = interactive_types;
    question.wanted = [&wanted](const AccessibleNode& node) {
        if (wanted.empty()) return !node.name.empty() || !node.value.empty() || !node.id.empty();
        return has_in_texts(node, wanted);
    };
    question.hidden_too = !wanted.empty();
    question.enough = enough;

    const WindowId window = TRY(window_in_front(stop));
    auto nodes = accessibility_.descendants(window, question, stop);
    if (!nodes) return fail("tree walk failed: " + nodes.error().sentence, nodes.error().kind);
    const Rect place = windows_.rect(window).value_or(Rect{});
    std::vector<FoundElement> candidates;
    for (AccessibleNode& node : *nodes) {
        ElementRecord record = record_of(node);
        const Point in_window{record.center().x - place.x, record.center().y - place.y};
        candidates.push_back({std::move(node), std::move(record), in_window});
    }
    return candidates;
}

// Among all that match, never only among the first ones: in a long list every row may have its own "Delete".
Result<FoundElement> Elements::find_best(const ElementTarget& target, std::stop_token stop) {
    const ElementQuery query{target.name, target.role, 0, true};
    auto candidates = TRY(collect(query, Accessibility::Question().enough, std::move(stop)));
    if (candidates.empty())
        return fail(
            fmt::format("no element named \"{}\" in the foreground window (it may have changed - call "
                        "find_elements again)",
                        target.name));
    const std::string wanted = lower_case(without_last_signs(target.name));
    const auto rank = [&](const FoundElement& each) {
        return std::tuple(each.node.reference != target.reference,
                          target.point ? distance(each.in_window, *target.point) : 0,
                          match_score(wanted, each.record),
                          each.node.type == ControlType::text); // a label has the name of its field
    };
    return std::move(*std::ranges::min_element(candidates, {}, rank));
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
        if (!record.value.empty()) element["value"] = record.value;
        if (!record.automation_id.empty()) element["automation_id"] = record.automation_id;
        list.push_back(std::move(element));
    }
    return list;
}

std::string capitalize_first(std::string_view text) {
    const std::string_view first = first_characters(text, 1);
    return upper_case(first).append(text.substr(first.size()));
}

} // namespace zizo
