// How the fields of a window are filled.
#include "base/clock.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "desktop/element_kinds.h"
#include "desktop/elements.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

namespace zizo {

namespace {

constexpr std::string_view by_keys = "keystrokes";

// Programs write a number in their own way.
bool is_same_value(std::string_view one, std::string_view other) {
    one = trim(one), other = trim(other);
    return one == other || (number_in(one) && number_in(one) == number_in(other));
}

// As a dialog fits a file's name to the type that is chosen.
bool is_same_but_for_ending(std::string_view one, std::string_view other) {
    std::filesystem::path told(one), now(other);
    return has_ending(other) && told.replace_extension() == now.replace_extension();
}

bool is_cell(const AccessibleNode& node) { return node.type == ControlType::data_item && node.has_value; }

std::unexpected<Failure> still_holds(std::string_view value) {
    return fail(
        fmt::format("set value failed: the field still holds \"{}\"", truncate_ellipsis_n(value, 80)));
}

// A time of a page: its hours, its minutes and, in some languages, the half of the day.
std::unexpected<Failure> is_filled_by_parts(const std::vector<AccessibleNode>& parts) {
    return fail("set value failed: a time field is filled by its parts",
                fmt::format("- click \"{}\" and enter them all with type_text, without signs: \"{}\"",
                            parts.front().name, parts.size() > 2 ? "0230PM" : "1430"));
}

Elements::Done holds(const FoundElement& field, std::string_view value) {
    return {field.record, fmt::format("value set (now \"{}\")", truncate_ellipsis_n(value, 80)),
            value != field.node.value};
}

Elements::Done untold(const FoundElement& field, std::string_view how) {
    return {field.record, fmt::format("entered the text via {}, but the program doesn't tell what the field "
                                      "holds now - verify from the screenshot",
                                      how)};
}

} // namespace

Result<Elements::Done> Elements::set_value(const ElementTarget& target, std::string_view text) {
    FoundElement field = TRY(find_meant(target, Use::takes_value));
    // A click would not give it the keyboard, and the text would replace that of another field.
    if (!field.node.enabled) return fail("set value failed: the element is disabled");
    if (field.node.type == ControlType::combo_box && !field.node.has_value) {
        auto written = text_field_in(field);
        if (!written || written->node.read_only) return choose(field, text);
        written->record.name = field.record.name;
        field = std::move(*written);
    }
    if (field.node.type == ControlType::calendar) return set_date(field, text);
    if (field.node.read_only) {
        if (const auto list = list_around(field)) return choose(*list, text);
        return fail("the field is read-only");
    }
    note_pictured_values();
    const bool is_called_by_value = plain_name(target.name) == plain_name(field.node.value);
    if (!is_called_by_value) TRY(check_told_value(field));
    auto done = replace_value(field, text);
    if (!done || is_cell(field.node)) return done;
    const auto after = look_again(field);
    run_.told_values[field.node.reference] = after ? after->node.value : text;
    return done;
}

// Browsers take a date in parts, in the order of their language.
Result<Elements::Done> Elements::set_date(const FoundElement& field, std::string_view text) {
    static const RegularExpression date(R"(^(\d{4})-(\d\d?)-(\d\d?)$)");
    constexpr std::string_view names[] = {"year jahr año année anno ano jaar",
                                          "month monat mes mois mese mês maand",
                                          "day tag día jour giorno dia dag"};
    Nodes nodes = in_sight({ControlType::spinner});
    std::erase_if(nodes, [&](const AccessibleNode& node) { return !lies_in(node, field.node.reference); });
    std::vector<FoundElement> parts;
    for (const std::string_view called_so : names)
        for (const AccessibleNode& node : nodes) {
            const std::string name = plain_name(node.name); // "month date"
            if (is_one_of(std::string_view(name).substr(0, name.find(' ')), split_words(called_so)))
                parts.push_back(placed(node));
        }
    if (parts.empty() && !nodes.empty()) return is_filled_by_parts(nodes);
    const auto wanted = date.find(trim(text));
    if (!wanted || parts.size() != std::size(names))
        return fail("a date field takes only a date such as 2027-01-15",
                    "- or click its first part and enter the parts with type_text");
    for (std::size_t i = 0; i < parts.size(); ++i)
        TRY(set_value({.seen = parts[i]}, *wanted->groups[i + 1]));
    return holds(field, text);
}

// The user may have written there meanwhile, or turned to another page.
Result<> Elements::check_told_value(const FoundElement& field) {
    const auto told = run_.told_values.find(field.node.reference);
    if (std::ranges::count(written_types, field.node.type) == 0 || told == run_.told_values.end() ||
        told->second == field.node.value || is_blank(field.node.value))
        return {};
    // Beside many lists a field follows the row that is chosen, and in a page "AM" the hour.
    const bool is_known = run_.clicked_texts.contains(field.node.value) || told->second == "--" ||
                          is_same_but_for_ending(told->second, field.node.value);
    if (is_known && !run_window().has_user_worked_unseen(window_.id)) return {};
    run_window().user_is_told_of(window_.id);
    told->second = field.node.value;
    return fail("set value failed: the field has changed since you were told of it, so nothing was replaced.",
                fmt::format("It holds now: \"{}\". If that may go, send the call again.",
                            truncate_ellipsis_n(field.node.value, 1000)));
}

Result<Elements::Done> Elements::replace_value(const FoundElement& field, std::string_view text) {
    // Many programs only notice a text that comes by keys, and leave their "OK" disabled without them.
    // Of a time or a number with its unit they hear when somebody leaves the field.
    const bool is_heard_by_keys =
        field.node.type == ControlType::edit ||
        (field.node.type == ControlType::spinner && (field.node.in_page || !number_in(text)));
    if (field.node.has_value && !(is_heard_by_keys && field.record.clickable()))
        if (const auto done = TRY(have_program_set(field, text))) return *done;
    const FoundElement shown = TRY(lay_open(field));
    auto entered = enter(shown, text);
    // The next click waits until he pauses.
    if (!entered && run_window().has_user_turned()) entered = enter(shown, text);
    const std::string_view how = TRY(std::move(entered));
    return is_cell(field.node) ? tell_cell(shown, text) : tell_field(field, shown, text, how);
}

// None: it takes the text only by keys.
Result<std::optional<Elements::Done>> Elements::have_program_set(const FoundElement& field,
                                                                 std::string_view text) {
    const bool is_spinner = field.node.type == ControlType::spinner;
    const auto now = accessibility_.set_value(field.node.reference, text, time_to_act, stop_);
    if (!now && now.error().kind == FailureKind::other) return std::nullopt;
    if (!now) return fail("set value failed: " + now.error().sentence, now.error().kind);
    const auto after = is_spinner ? look_again(field) : std::nullopt;
    const std::string shown = after ? after->node.value : *now;
    const bool was_ignored = shown == field.node.value && !is_same_value(*now, text);
    if (!was_ignored) return holds(field, shown);
    if (is_spinner && field.record.clickable()) return std::nullopt;
    return still_holds(shown);
}

Result<Elements::Done> Elements::tell_field(const FoundElement& field, const FoundElement& shown,
                                            std::string_view text, std::string_view how) {
    // Of a password only the number of its characters is to be seen.
    const std::size_t length = count_characters(text);
    const auto holds_it = [&](const AccessibleNode& node) {
        return node.value == text || (node.dots > 0 && node.dots == length) ||
               (node.type == ControlType::spinner && is_same_value(node.value, text));
    };
    const auto is_completed = [&](const AccessibleNode& node) {
        return how == by_keys && node.type != ControlType::spinner && !text.empty() && node.value != text &&
               node.value.starts_with(text);
    };
    auto took_it =
        wait_until(shown, [&](const AccessibleNode& node) { return holds_it(node) || is_completed(node); });
    if (took_it && is_completed(took_it->node)) { // by what the program proposes, which is selected
        TRY(press("delete"));
        took_it = wait_until(shown, holds_it);
    }
    if (took_it && took_it->node.dots > 0)
        return Done{field.record,
                    fmt::format("entered the text via {}; the field shows {} dots", how, length),
                    field.node.dots != length ? std::optional(true) : std::nullopt};
    if (took_it) return holds(field, text);
    const auto after = look_again(shown);
    const auto told = run_.told_values.find(field.node.reference);
    const bool tells_its_text = told != run_.told_values.end() && !told->second.empty();
    if (!after || (after->node.value.empty() && !tells_its_text)) return untold(field, how);
    if (after->node.value == field.node.value && !is_same_value(after->node.value, text))
        return still_holds(after->node.value);
    return Done{field.record,
                fmt::format("entered the text via {}; it now shows \"{}\"", how,
                            truncate_ellipsis_n(after->node.value, 80)),
                true};
}

// A spreadsheet makes its cells anew whenever it is asked for them, which takes it long. So it is asked what
// lies there. A formula may come to what the cell has held before.
Result<Elements::Done> Elements::tell_cell(const FoundElement& cell, std::string_view text) {
    const Point place = cell.record.center();
    std::optional<std::string> now;
    comes_true([&] {
        const auto there = accessibility_.elements_in(window_.id, {&place, 1}, time_to_show, stop_).front();
        now.reset();
        if (there.name == cell.node.name) now = there.value;
        if (there.name == text) now = text;
        return now != cell.node.value || is_same_value(*now, text);
    });
    if (!now) return untold(cell, by_keys);
    run_.told_values[cell.node.reference] = *now;
    const bool may_be_same = text.starts_with('=') || is_same_value(*now, text);
    return *now == cell.node.value && !may_be_same ? still_holds(*now) : Result<Done>(holds(cell, *now));
}

// In a spreadsheet "select all" means the whole sheet. What is typed replaces the cell's content; Delete
// takes away what the program proposes to add to it.
Result<> Elements::type_into_cell(std::string_view text) {
    if (text.find_first_of("\t\n") != text.npos) return fail("a cell takes no tabs or line breaks");
    TRY(type(text));
    TRY(press("delete"));
    return press("enter");
}

// Returns how, in the words of the result.
Result<std::string_view> Elements::enter(const FoundElement& field, std::string_view text) {
    TRY(click_at(field));
    if (!system_clock().sleep(120ms, stop_)) return stopped();
    if (is_cell(field.node)) {
        TRY(type_into_cell(text));
        return by_keys;
    }
    // Only `type_text` has a command judged for where it goes.
    if (app_kind_for_exe(window_.program) != AppKind::terminal &&
        keyboard_.control_in(window_, stop_).kind == FocusedControl::Kind::terminal)
        return fail("set value failed: this is a terminal", "- enter the line there with type_text");
    if (field.node.type != ControlType::document && !comes_to_have_keyboard(field)) {
        Nodes parts = in_sight({ControlType::spinner});
        std::erase_if(parts,
                      [&](const AccessibleNode& node) { return !lies_in(node, field.node.reference); });
        if (!parts.empty()) return is_filled_by_parts(parts);
        return fail("set value failed: a click doesn't give the field the keyboard");
    }
    TRY(select_content(field));
    if (text.empty()) { // to paste nothing leaves what is selected
        TRY(press("delete"));
        return by_keys;
    }
    // To paste may mean something else: a spreadsheet does so into its cell, whatever field has the keyboard.
    // The parts of a date in a page take none.
    if (field.node.type != ControlType::spinner && !is_quickly_typed(text)) {
        const auto entered = TRY(keyboard_.paste_or_type(text, stop_, addressee()));
        return entered == Keyboard::Entered::by_paste ? "paste" : by_keys;
    }
    const bool is_taken_when_left = field.node.type == ControlType::spinner && !field.node.in_page;
    // What is typed into a time of Qt goes into one of its parts.
    const bool is_taken_whole = is_taken_when_left && !number_in(text) &&
                                accessibility_.set_value(field.node.reference, text, time_to_act, stop_);
    if (!is_taken_whole) TRY(type(text));
    if (is_taken_when_left) TRY(press("tab"));
    return by_keys;
}

// "Select all" is sure to mean that only in pages and documents. Elsewhere it may press a button, and among
// GTK's Emacs keys it goes to the beginning of the line.
Result<> Elements::select_content(const FoundElement& field) {
    constexpr std::int32_t highest_line = 45;
    std::vector<const char*> keys{"end", "shift+home"};
    if (field.node.value.contains('\n') || field.node.box.height > highest_line)
        keys = {"ctrl+end", "end", "shift+home", "ctrl+shift+home"};
    if (field.node.type == ControlType::document || field.node.in_page) keys = {"ctrl+a"};
    for (const char* each : keys)
        TRY(press(each));
    system_clock().sleep(40ms);

    if (field.node.type != ControlType::edit || field.node.value.empty()) return {};
    const auto text = keyboard_.text_in(window_, stop_);
    const auto is_selected = [&] { return !text || text->has_selection(stop_).value_or(true); };
    if (comes_true(is_selected)) return {};
    return fail("set value failed: what the field holds can't be selected, so nothing was replaced");
}

// Itself, or the part of it that takes the text. Else "select all" would mean the whole page.
bool Elements::comes_to_have_keyboard(const FoundElement& field) {
    const auto is_in_it = [&](const AccessibleNode& node) {
        return node.has_focus && (node.reference == field.node.reference ||
                                  (!node.box.empty() && common_part(node.box, field.node.box) == node.box));
    };
    const Accessibility::Question its_parts{.types = {field.node.type, ControlType::edit},
                                            .hidden_too = false};
    if (comes_true([&] { return std::ranges::any_of(ask(its_parts), is_in_it); })) return true;
    // Some programs never tell which one has it. Then it is the one that took the click.
    const bool is_told = std::ranges::any_of(ask({.hidden_too = false}), &AccessibleNode::has_focus);
    return !is_told && windows_.foreground() == window_.id && !stop_.stop_requested();
}

} // namespace zizo
