// How something is chosen from a drop-down list.
#include "base/text.h"
#include "desktop/element_kinds.h"
#include "desktop/elements.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

namespace zizo {

namespace {

// Firefox can crash when its controls are read while one of its lists opens or closes.
constexpr Milliseconds time_to_settle = 250ms;

// To the last sign: a list may offer "Copy (2)" and "Copy (3)".
bool is_same_text(std::string_view one, std::string_view other) {
    return plain_signs(trim(one)) == plain_signs(trim(other));
}

} // namespace

Result<Elements::Done> Elements::choose(const FoundElement& list, std::string_view text) {
    if (is_same_text(list.node.value, text))
        return Done{list.record, fmt::format("\"{}\" is chosen already", text), false};
    const FoundElement shown = TRY(uncover(part_that_opens(TRY(bring_into_sight(list)))));

    std::set<ElementReference> seen;
    const auto find_new_entries = [&] {
        // Some programs tell only the texts in their lists, and the same text may stand elsewhere.
        Nodes entries = ask({.types = {ControlType::list_item, ControlType::menu_item, ControlType::tree_item,
                                       ControlType::data_item, ControlType::text},
                             .hidden_too = false});
        std::erase_if(entries, [&](const AccessibleNode& entry) {
            const bool is_in_table =
                entry.type == ControlType::tree_item || entry.type == ControlType::data_item;
            return (is_in_table && !entry.in_popup) || seen.contains(entry.reference);
        });
        return entries;
    };
    for (const AccessibleNode& entry : find_new_entries())
        seen.insert(entry.reference);
    const auto popups = windows_.popups_of(window_.id);
    TRY(click_at(shown));

    std::set<std::string> offered;
    const auto meant = TRY(find_entry(text, find_new_entries, offered));
    if (meant) {
        TRY(click_entry(*meant));
        system_clock().sleep(time_to_settle, stop_);
        const auto is_chosen = [&](const AccessibleNode& now) {
            return is_same_text(now.name, text) || is_same_text(now.value, text);
        };
        if (wait_until(list, is_chosen)) return Done{list.record, fmt::format("chose \"{}\"", text), true};
        return Done{list.record, fmt::format("clicked \"{}\" in the list, but the program doesn't tell what "
                                             "is chosen now - verify from the screenshot",
                                             text)};
    }
    const bool is_open = !offered.empty() || windows_.popups_of(window_.id).size() > popups.size();
    if (!is_open) return fail("a click doesn't open the list"); // so Escape would close its dialog
    TRY(press("esc"));
    if (offered.empty())
        return fail("the list opens, but its program doesn't tell what it offers, so it was closed again.",
                    "Click it, and choose by the screenshot.");
    return fail(fmt::format("the list has no entry \"{}\"", text),
                fmt::format("- it offers {}",
                            truncate_ellipsis_n(fmt::format("{}", fmt::join(offered, ", ")), 1000)));
}

// In the list that opens, of which `offered` notes the entries.
Result<std::optional<FoundElement>> Elements::find_entry(std::string_view text,
                                                         const std::function<Nodes()>& find_new_entries,
                                                         std::set<std::string>& offered) {
    constexpr Milliseconds time_to_fill = 5s;
    std::optional<FoundElement> meant;
    const auto look = [&] {
        for (AccessibleNode& entry : find_new_entries()) {
            offered.insert(fmt::format("\"{}\"", truncate_ellipsis_n(entry.name, 80)));
            if (!meant && is_same_text(entry.name, text)) meant = placed(std::move(entry));
        }
    };
    const auto start = system_clock().steady_now();
    const auto may_come = [&] {
        return system_clock().steady_now() - start < (offered.empty() ? time_to_fill : time_to_show);
    };
    while (!meant && may_come() && system_clock().sleep(time_to_settle, stop_))
        look();
    // Some lists make their entries only as they come into sight.
    constexpr int most_pages = 40;
    for (int page = 0; !meant && !offered.empty() && page < most_pages; ++page) {
        const std::size_t known = offered.size();
        TRY(press(page == 0 ? "home" : "pagedown"));
        if (!system_clock().sleep(time_to_settle, stop_)) break;
        look();
        if (page > 1 && offered.size() == known) break;
    }
    return meant;
}

Result<> Elements::click_entry(const FoundElement& entry) {
    // A long menu is scrolled by arrows at its ends, which lie over its entries.
    if (entry.node.type == ControlType::menu_item && !entry.record.clickable())
        return accessibility_.act(entry.node.reference, ElementAction::select, time_to_act, stop_);
    return click_at(TRY(bring_into_sight(entry)));
}

// In which a list shows what is chosen. Some also take there what isn't in them.
std::optional<FoundElement> Elements::text_field_in(const FoundElement& list) {
    for (AccessibleNode& field : in_sight({ControlType::edit}))
        if (common_part(field.box, list.node.box) == field.box) return placed(std::move(field));
    return std::nullopt;
}

std::optional<FoundElement> Elements::list_around(const FoundElement& field) {
    const auto list = std::ranges::find(field.node.holders, ControlType::combo_box, &AccessibleHolder::type);
    if (list == field.node.holders.end()) return std::nullopt;
    return look_again({.node = {.reference = list->reference, .type = list->type}});
}

// Only the arrow does, where a field covers the rest.
FoundElement Elements::part_that_opens(FoundElement list) {
    const auto field = text_field_in(list);
    if (!field) return list;
    const Rect whole = list.node.box, covered = field->node.box;
    const std::int32_t before = covered.x - whole.x, after = whole.right() - covered.right();
    if (std::max(before, after) <= 0) return list;
    list.record.x = after >= before ? covered.right() : whole.x;
    list.record.w = std::max(before, after);
    return list;
}

} // namespace zizo
