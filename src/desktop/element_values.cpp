// How the fields of a window are filled.
#include "base/clock.h"
#include "base/text.h"
#include "desktop/element_kinds.h"
#include "desktop/elements.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <set>

namespace zizo {

namespace {

constexpr Milliseconds time_to_open = 5s;
// Firefox can crash when its controls are read while one of its lists opens or closes.
constexpr Milliseconds time_to_settle = 250ms;

// Programs write a number in their own way.
bool is_same_value(std::string_view one, std::string_view other) {
    one = trim(one), other = trim(other);
    return one == other || (number_in(one) && number_in(one) == number_in(other));
}

// With its first and its last letter.
bool is_to_be_read(const AccessibleNode& field) {
    constexpr std::size_t narrowest_letter = 6;
    return is_in_sight(field) && is_quickly_typed(field.value) &&
           count_characters(field.value) * narrowest_letter <= std::size_t(field.box.width);
}

constexpr ControlType written[] = {ControlType::edit, ControlType::document, ControlType::data_item,
                                   ControlType::spinner};

// As a dialog fits a file's name to the type that is chosen.
bool is_same_but_for_ending(std::string_view one, std::string_view other) {
    const auto ending = [](const std::filesystem::path& name) { return name.extension().string(); };
    std::filesystem::path told(one), now(other);
    if (ending(now).size() < 2 || !is_letter(ending(now)[1])) return false;
    return told.replace_extension() == now.replace_extension();
}

std::unexpected<Failure> still_holds(std::string_view value) {
    return fail(
        fmt::format("set value failed: the field still holds \"{}\"", truncate_ellipsis_n(value, 80)));
}

} // namespace

Result<Elements::Done> Elements::set_value(const ElementTarget& target, std::string_view text,
                                           std::stop_token stop) {
    FoundElement field = TRY(find_meant(target, Use::takes_value, stop));
    // A click would not give it the keyboard, and the text would replace that of another field.
    if (!field.node.enabled) return fail("set value failed: the element is disabled");
    if (field.node.type == ControlType::combo_box && !field.node.has_value) {
        auto written = text_field_in(field, stop);
        if (!written || written->node.read_only) return choose(field, text, stop);
        written->record.name = field.record.name;
        field = std::move(*written);
    }
    if (field.node.type == ControlType::calendar)
        return fail(
            "a date field takes no text at once - click its first part and enter the parts with type_text");
    if (field.node.read_only) {
        if (const auto list = list_around(field, stop)) return choose(*list, text, stop);
        return fail("the field is read-only");
    }
    note_pictured_values(field.window, stop);
    const bool is_called_by_value = plain_name(target.name) == plain_name(field.node.value);
    if (!is_called_by_value) TRY(check_told_value(field));
    auto done = replace_value(field, text, stop);
    if (!done) return done;
    const auto after = look_again(field, stop);
    run_.told_values[field.node.reference] = after ? after->node.value : text;
    return done;
}

// The model has read them in its last picture, if nobody has done anything since.
void Elements::note_pictured_values(WindowId window, const std::stop_token& stop) {
    const auto pictured = std::ranges::find(run_.pictured_windows, window, &SeenWindow::id);
    if (pictured == run_.pictured_windows.end() || pictured->seen_at != run_.looked_at ||
        run_.history().user_pressed_in(window) > pictured->seen_at)
        return;
    const Accessibility::Question question{.types = {std::begin(written), std::end(written)},
                                           .hidden_too = false,
                                           .most_looked_at = 300, // of many cells few are in sight
                                           .limit = time_to_look_over};
    for (const AccessibleNode& field :
         accessibility_.descendants(window, question, stop).value_or(std::vector<AccessibleNode>()))
        if (is_to_be_read(field)) run_.told_values[field.reference] = field.value;
}

// The user may have written there meanwhile, or turned to another page.
Result<> Elements::check_told_value(const FoundElement& field) {
    const auto told = run_.told_values.find(field.node.reference);
    if (std::ranges::count(written, field.node.type) == 0 || told == run_.told_values.end() ||
        told->second == field.node.value || is_blank(field.node.value))
        return {};
    // Beside many lists a field follows the row that is chosen.
    const bool is_known = run_.clicked_texts.contains(field.node.value) ||
                          is_same_but_for_ending(told->second, field.node.value);
    if (is_known && !AgentWindow(windows_, run_).has_user_worked_unseen(field.window)) return {};
    told->second = field.node.value;
    return fail(
        fmt::format("set value failed: the field has changed since you were told of it, so nothing was "
                    "replaced. It holds now: \"{}\". If that may go, send the call again.",
                    truncate_ellipsis_n(field.node.value, 1000)));
}

Result<Elements::Done> Elements::replace_value(const FoundElement& field, std::string_view text,
                                               const std::stop_token& stop) {
    // Many programs only notice a text that comes by keys, and leave their "OK" disabled without them.
    // Of a time or a number with its unit they hear when somebody leaves the field.
    const bool is_heard_by_keys =
        field.node.type == ControlType::edit || (field.node.type == ControlType::spinner && !number_in(text));
    const bool is_typed = is_heard_by_keys && field.record.clickable();
    if (field.node.has_value && !is_typed) {
        const auto now = accessibility_.set_value(field.node.reference, text, time_to_act, stop);
        const auto after =
            now && field.node.type == ControlType::spinner ? look_again(field, stop) : std::nullopt;
        const std::string shown = after ? after->node.value : now.value_or("");
        const bool was_ignored = now && shown == field.node.value && !is_same_value(*now, text);
        const bool takes_keys = field.node.type == ControlType::spinner && field.record.clickable();
        if (was_ignored && !takes_keys) return still_holds(shown);
        if (now && !was_ignored)
            return Done{field.record, fmt::format("value set (now \"{}\")", truncate_ellipsis_n(shown, 80)),
                        shown != field.node.value};
        if (!now && now.error().kind != FailureKind::other)
            return fail("set value failed: " + now.error().sentence, now.error().kind);
    }
    const FoundElement shown = TRY(uncover(TRY(bring_into_sight(field, stop)), stop));
    auto entered = enter(shown, text, stop);
    // It waits until he pauses there.
    if (!entered && !stop.stop_requested() && AgentWindow(windows_, run_).has_lost_keyboard())
        entered = enter(shown, text, stop);
    const auto [how, is_certain] = TRY(std::move(entered));
    // Of a password only the number of its characters is to be seen.
    const std::size_t length = count_characters(text);
    const auto holds_it = [&](const AccessibleNode& node) {
        return node.value == text || (node.dots > 0 && node.dots == length);
    };
    const auto is_completed = [&](const AccessibleNode& node) {
        return how == "keystrokes" && !text.empty() && node.value != text && node.value.starts_with(text);
    };
    auto took_it = wait_until(shown, time_to_show, stop, [&](const AccessibleNode& node) {
        return holds_it(node) || is_completed(node);
    });
    if (took_it && is_completed(took_it->node)) { // by what the program proposes, which is selected
        TRY(press("delete"));
        took_it = wait_until(shown, time_to_show, stop, holds_it);
    }
    if (took_it && took_it->node.dots > 0)
        return Done{field.record,
                    fmt::format("entered the text via {}; the field shows {} dots", how, length),
                    field.node.dots != length ? std::optional(true) : std::nullopt};
    if (took_it)
        return Done{field.record, fmt::format("value set (now \"{}\")", truncate_ellipsis_n(text, 80)),
                    field.node.value != text};
    const auto after = look_again(shown, stop);
    const auto told = run_.told_values.find(field.node.reference);
    const bool tells_its_text = told != run_.told_values.end() && !told->second.empty();
    if (!after || (after->node.value.empty() && !tells_its_text))
        return Done{
            field.record,
            fmt::format("entered the text via {}, but the program doesn't tell what the field holds now - "
                        "verify from the screenshot",
                        how)};
    if (!is_certain)
        return fail(fmt::format("set value failed: the text doesn't stand in the field, which holds \"{}\"",
                                truncate_ellipsis_n(after->node.value, 80)));
    if (after->node.value == field.node.value && !is_same_value(after->node.value, text))
        return still_holds(after->node.value);
    return Done{field.record,
                fmt::format("entered the text via {}; it now shows \"{}\"", how,
                            truncate_ellipsis_n(after->node.value, 80)),
                true};
}

// In which a list shows what is chosen. Some also take there what isn't in them.
std::optional<FoundElement> Elements::text_field_in(const FoundElement& list, const std::stop_token& stop) {
    auto fields =
        accessibility_.descendants(list.window, {.types = {ControlType::edit}, .hidden_too = false}, stop)
            .value_or(std::vector<AccessibleNode>());
    for (AccessibleNode& field : fields)
        if (is_in_sight(field) && common_part(field.box, list.node.box) == field.box)
            return placed(std::move(field), list.window);
    return std::nullopt;
}

std::optional<FoundElement> Elements::list_around(const FoundElement& field, const std::stop_token& stop) {
    const auto list = std::ranges::find(field.node.holders, ControlType::combo_box, &AccessibleHolder::type);
    if (list == field.node.holders.end()) return std::nullopt;
    return look_again({.node = {.reference = list->reference, .type = list->type}, .window = field.window},
                      stop);
}

// Only the arrow does, where a field covers the rest.
FoundElement Elements::part_that_opens(FoundElement list, const std::stop_token& stop) {
    const auto field = text_field_in(list, stop);
    if (!field) return list;
    const Rect whole = list.node.box, covered = field->node.box;
    const std::int32_t before = covered.x - whole.x, after = whole.right() - covered.right();
    if (std::max(before, after) <= 0) return list;
    list.record.x = after >= before ? covered.right() : whole.x;
    list.record.w = std::max(before, after);
    return list;
}

// In a spreadsheet "select all" means the whole sheet. What is typed replaces the cell's content; Delete
// takes away what the program proposes to add to it.
Result<> Elements::type_into_cell(std::string_view text, const std::stop_token& stop) {
    if (text.find_first_of("\t\n") != text.npos) return fail("a cell takes no tabs or line breaks");
    TRY(check_keyboard());
    TRY(keyboard_.type_unicode_text(text, stop, 0, Pace::of_program));
    TRY(press("delete"));
    return press("enter");
}

Result<Elements::Entered> Elements::enter(const FoundElement& field, std::string_view text,
                                          const std::stop_token& stop) {
    TRY(click_at(field));
    if (!system_clock().sleep(120ms, stop)) return stopped();
    if (field.node.type == ControlType::data_item && field.node.has_value) {
        TRY(type_into_cell(text, stop));
        return Entered{"keystrokes"};
    }
    const HasKeyboard has_keyboard =
        field.node.type == ControlType::document ? HasKeyboard::yes : comes_to_have_keyboard(field, stop);
    if (has_keyboard == HasKeyboard::no)
        return fail("set value failed: a click doesn't give the field the keyboard");
    const bool is_certain = has_keyboard == HasKeyboard::yes;
    TRY(select_content(field, stop));
    if (text.empty()) { // to paste nothing leaves what is selected
        TRY(press("delete"));
        return Entered{"keystrokes", is_certain};
    }
    TRY(check_keyboard());
    // To paste may mean something else: a spreadsheet does so into its cell, whatever field has the keyboard.
    // The parts of a date in a page take none.
    if (field.node.type == ControlType::spinner || is_quickly_typed(text)) {
        const bool is_taken_when_left = field.node.type == ControlType::spinner && !field.node.in_page;
        // What is typed into a time of Qt goes into one of its parts.
        const bool is_taken_whole = is_taken_when_left && !number_in(text) &&
                                    accessibility_.set_value(field.node.reference, text, time_to_act, stop);
        if (!is_taken_whole) TRY(keyboard_.type_unicode_text(text, stop, 0, Pace::of_program));
        if (is_taken_when_left) TRY(press("tab"));
        return Entered{"keystrokes", is_certain};
    }
    const auto entered = TRY(keyboard_.paste_or_type(text, stop));
    return Entered{entered == Keyboard::Entered::by_paste ? "paste" : "keystrokes", is_certain};
}

// "Select all" is sure to mean that only in pages and documents. Elsewhere it may press a button, and among
// GTK's Emacs keys it goes to the beginning of the line.
Result<> Elements::select_content(const FoundElement& field, const std::stop_token& stop) {
    constexpr std::int32_t highest_line = 45;
    std::vector<const char*> keys{"end", "shift+home"};
    if (field.node.value.contains('\n') || field.node.box.height > highest_line)
        keys = {"ctrl+end", "end", "shift+home", "ctrl+shift+home"};
    if (field.node.type == ControlType::document || field.node.in_page) keys = {"ctrl+a"};
    for (const char* each : keys)
        TRY(press(each));
    system_clock().sleep(40ms);

    if (field.node.type != ControlType::edit || field.node.value.empty()) return {};
    const auto start = system_clock().steady_now();
    do {
        if (accessibility_.has_selected_text(field.node.reference, 1s, stop).value_or(true)) return {};
    } while (system_clock().sleep(50ms, stop) && system_clock().steady_now() - start < time_to_show);
    return fail("set value failed: what the field holds can't be selected, so nothing was replaced");
}

// Itself, or the part of it that takes the text. Else "select all" would mean the whole page.
Elements::HasKeyboard Elements::comes_to_have_keyboard(const FoundElement& field,
                                                       const std::stop_token& stop) {
    const auto ask = [&](std::vector<ControlType> types) {
        return accessibility_
            .descendants(field.window, {.types = std::move(types), .hidden_too = false}, stop)
            .value_or(std::vector<AccessibleNode>());
    };
    const auto is_in_it = [&](const AccessibleNode& node) {
        return node.has_focus && (node.reference == field.node.reference ||
                                  (!node.box.empty() && common_part(node.box, field.node.box) == node.box));
    };
    const auto start = system_clock().steady_now();
    do {
        if (std::ranges::any_of(ask({field.node.type, ControlType::edit}), is_in_it)) return HasKeyboard::yes;
    } while (system_clock().sleep(50ms, stop) && system_clock().steady_now() - start < time_to_show);
    // Some programs never tell which one has it. Then it is the one that took the click.
    const bool is_told = std::ranges::any_of(ask({}), &AccessibleNode::has_focus);
    const bool can_have_it = !is_told && windows_.foreground() == field.window && !stop.stop_requested();
    return can_have_it ? HasKeyboard::maybe : HasKeyboard::no;
}

// What is out of sight in a long one comes as it does for a person, who types its first word or turns the
// pages.
Result<std::optional<Elements::Entry>>
Elements::find_in_open_list(const FoundElement& list, std::string_view text, const EntriesInSight& entries,
                            std::set<std::string>& offered, const std::stop_token& stop) {
    constexpr int most_pages = 40, most_in_vain = 2;
    std::optional<Entry> meant;
    const auto look = [&] {
        if (!system_clock().sleep(time_to_settle, stop)) return;
        for (AccessibleNode& entry : entries()) {
            offered.insert(fmt::format("\"{}\"", truncate_ellipsis_n(entry.name, 80)));
            if (!meant && lower_case(trim(entry.name)) == lower_case(trim(text))) meant = {std::move(entry)};
        }
    };
    const auto await_entries = [&] {
        const auto start = system_clock().steady_now();
        do
            look();
        while (!meant && !stop.stop_requested() &&
               system_clock().steady_now() - start < (offered.empty() ? time_to_open : time_to_show));
    };
    await_entries();
    const auto words = split_words(text);
    if (meant || offered.empty() || words.empty()) return meant;
    if (windows_.describe(list.window).traits().finds_typed_rows) { // in a menu a letter may choose something
        offered.clear();
        TRY(check_keyboard());
        TRY(keyboard_.type_unicode_text(words.front(), stop, 0, Pace::of_program));
        await_entries();
        return meant;
    }
    TRY(press("home"));
    look();
    for (int page = 0, in_vain = 0; !meant && page < most_pages && in_vain < most_in_vain; ++page) {
        const std::size_t known = offered.size();
        TRY(press("pagedown"));
        look();
        in_vain = offered.size() == known ? in_vain + 1 : 0;
    }
    if (meant) meant->was_brought_into_sight = true;
    return meant;
}

// At the ends of a long menu arrows lie over its entries.
Result<> Elements::click_entry(const Entry& entry, WindowId window, const std::stop_token& stop) {
    if (entry.was_brought_into_sight && entry.node.type == ControlType::menu_item)
        return accessibility_.act(entry.node.reference, ElementAction::select, time_to_act, stop);
    return click_at(placed(entry.node, window));
}

Result<Elements::Done> Elements::choose(const FoundElement& list, std::string_view text,
                                        const std::stop_token& stop) {
    const auto is_meant = [wanted = lower_case(trim(text))](const AccessibleNode& node) {
        return lower_case(trim(node.name)) == wanted;
    };
    if (lower_case(trim(list.node.value)) == lower_case(trim(text)))
        return Done{list.record, fmt::format("\"{}\" is chosen already", text), false};
    // Some programs tell only the texts in their lists, and the same text may stand elsewhere.
    const Accessibility::Question entries{.types = {ControlType::list_item, ControlType::menu_item,
                                                    ControlType::tree_item, ControlType::data_item,
                                                    ControlType::text},
                                          .hidden_too = false};
    const auto is_in_table_beside = [](const AccessibleNode& node) {
        return !node.in_popup && (node.type == ControlType::tree_item || node.type == ControlType::data_item);
    };
    const FoundElement shown = TRY(uncover(part_that_opens(TRY(bring_into_sight(list, stop)), stop), stop));
    std::set<std::string> seen;
    const auto come_into_sight = [&] {
        auto nodes =
            accessibility_.descendants(list.window, entries, stop).value_or(std::vector<AccessibleNode>());
        std::erase_if(nodes, [&](const AccessibleNode& node) {
            return !is_in_sight(node) || is_in_table_beside(node) ||
                   seen.contains(node.reference.program + node.reference.path);
        });
        return nodes;
    };
    for (const AccessibleNode& node : come_into_sight())
        seen.insert(node.reference.program + node.reference.path);
    const auto popups = windows_.popups_of(list.window);
    TRY(click_at(shown));

    std::set<std::string> offered;
    auto entry = TRY(find_in_open_list(list, text, come_into_sight, offered, stop));
    if (stop.stop_requested()) return stopped();
    if (entry) {
        TRY(click_entry(*entry, list.window, stop));
        if (!system_clock().sleep(time_to_settle, stop)) return stopped();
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
    const bool is_open = !offered.empty() || windows_.popups_of(list.window).size() > popups.size();
    if (!is_open) return fail("a click doesn't open the list"); // so Escape would close its dialog
    TRY(press("esc"));
    if (offered.empty())
        return fail(
            "the list opens, but its program doesn't tell what it offers, so it was closed again. Click "
            "it, and choose by the screenshot.");
    return fail(fmt::format("the list has no entry \"{}\" in sight - it offers {}", text,
                            truncate_ellipsis_n(fmt::format("{}", fmt::join(offered, ", ")), 1000)));
}

} // namespace zizo
