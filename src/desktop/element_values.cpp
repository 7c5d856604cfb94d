// How the fields of a window are filled.
#include "base/clock.h"
#include "base/text.h"
#include "desktop/element_kinds.h"
#include "desktop/elements.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

namespace zizo {

namespace {

constexpr Milliseconds time_to_open = 5s;
// Firefox can crash when its controls are read while one of its lists opens or closes.
constexpr Milliseconds time_to_settle = 250ms;

// In a spreadsheet "select all" means the whole sheet. What is typed replaces the cell's content; Delete
// takes away what the program proposes to add to it.
Result<> type_into_cell(Keyboard& keyboard, std::string_view text, std::stop_token stop) {
    if (text.find_first_of("\t\n") != text.npos) return fail("a cell takes no tabs or line breaks");
    TRY(keyboard.type_unicode_text(text, std::move(stop)));
    TRY(keyboard.press_key_combo("delete"));
    return keyboard.press_key_combo("enter");
}

} // namespace

Result<Elements::Done> Elements::set_value(const ElementTarget& target, std::string_view text,
                                           std::stop_token stop) {
    FoundElement field = TRY(find_best(target, Use::takes_value, stop));
    // A click would not give it the keyboard, and the text would replace that of another field.
    if (!field.node.enabled) return fail("set value failed: the element is disabled");
    if (field.node.type == ControlType::combo_box && !field.node.has_value) {
        auto written = text_field_in(field, stop);
        if (!written) return choose(field, text, stop);
        written->record.name = field.record.name;
        field = std::move(*written);
    }
    if (field.node.type == ControlType::calendar)
        return fail(
            "a date field takes no text at once - click its first part and enter the parts with type_text");
    if (field.node.read_only) return fail("the field is read-only");

    // Many programs only notice a text that comes by keys, and leave their "OK" disabled without them.
    const bool is_typed = field.node.type == ControlType::edit && field.record.clickable();
    if (field.node.has_value && !is_typed) {
        const auto now = accessibility_.set_value(field.node.reference, text, time_to_act, stop);
        if (now)
            return Done{field.record, fmt::format("value set (now \"{}\")", truncate_ellipsis_n(*now, 80)),
                        *now != field.node.value};
        if (now.error().kind != FailureKind::other)
            return fail("set value failed: " + now.error().sentence, now.error().kind);
    }
    const FoundElement shown = TRY(bring_into_sight(field, stop));
    const std::string how = TRY(enter(shown, text, stop));
    // Of a password only the number of its characters is to be seen.
    const std::size_t length = count_characters(text);
    const auto took_it = wait_until(shown, time_to_show, stop, [&](const AccessibleNode& node) {
        return node.value == text || (node.dots > 0 && node.dots == length);
    });
    if (took_it && took_it->node.dots > 0)
        return Done{field.record,
                    fmt::format("entered the text via {}; the field shows {} dots", how, length),
                    field.node.dots != length ? std::optional(true) : std::nullopt};
    if (took_it)
        return Done{field.record, fmt::format("value set (now \"{}\")", truncate_ellipsis_n(text, 80)),
                    field.node.value != text};
    const auto after = look_again(shown, stop);
    if (!after || after->node.value.empty())
        return Done{
            field.record,
            fmt::format("entered the text via {}, but the program doesn't tell what the field holds now - "
                        "verify from the screenshot",
                        how)};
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
    for (AccessibleNode& field : fields)
        if (is_in_sight(field) && !field.read_only && common_part(field.box, list.node.box) == field.box)
            return placed(std::move(field), list.window);
    return std::nullopt;
}

Result<std::string> Elements::enter(const FoundElement& field, std::string_view text,
                                    const std::stop_token& stop) {
    TRY(click_at(field));
    if (!system_clock().sleep(120ms, stop)) return stopped();
    if (field.node.type == ControlType::data_item && field.node.has_value) {
        TRY(type_into_cell(keyboard_, text, stop));
        return "keystrokes";
    }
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
    const Accessibility::Question question{.types = {field.node.type, ControlType::edit},
                                           .hidden_too = false};
    const auto is_in_it = [&](const AccessibleNode& node) {
        return node.has_focus && (node.reference == field.node.reference ||
                                  (!node.box.empty() && common_part(node.box, field.node.box) == node.box));
    };
    const auto start = system_clock().steady_now();
    do {
        const auto nodes = accessibility_.descendants(field.window, question, stop);
        if (nodes && std::ranges::any_of(*nodes, is_in_it)) return true;
    } while (system_clock().sleep(50ms, stop) && system_clock().steady_now() - start < time_to_show);
    return false;
}

Result<Elements::Done> Elements::choose(const FoundElement& list, std::string_view text,
                                        const std::stop_token& stop) {
    const auto is_meant = [wanted = lower_case(trim(text))](const AccessibleNode& node) {
        return lower_case(trim(node.name)) == wanted;
    };
    if (lower_case(trim(list.node.value)) == lower_case(trim(text)))
        return Done{list.record, fmt::format("\"{}\" is chosen already", text), false};
    // Some programs tell only the texts in their lists, and the same text may stand elsewhere.
    const Accessibility::Question entries{
        .types = {ControlType::list_item, ControlType::menu_item, ControlType::text}, .hidden_too = false};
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

    std::set<std::string> offered;
    const auto start = system_clock().steady_now();
    while (system_clock().steady_now() - start < time_to_open) {
        if (!system_clock().sleep(time_to_settle, stop)) return stopped();
        for (AccessibleNode& entry : come_into_sight()) {
            offered.insert(fmt::format("\"{}\"", truncate_ellipsis_n(entry.name, 80)));
            if (!is_meant(entry)) continue;
            TRY(click_at(placed(std::move(entry), list.window)));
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
        if (!offered.empty() && system_clock().steady_now() - start > time_to_show) break;
    }
    if (offered.empty()) return fail("a click doesn't open the list"); // so Escape would close its dialog
    TRY(keyboard_.press_key_combo("esc"));
    return fail(fmt::format("the list has no entry \"{}\" in sight - it offers {}", text,
                            truncate_ellipsis_n(fmt::format("{}", fmt::join(offered, ", ")), 1000)));
}

} // namespace zizo
