#pragma once

#include "platform/accessibility.h"

#include <algorithm>
#include <optional>
#include <ranges>
#include <string>
#include <string_view>
#include <vector>

// What the kinds of controls are called, and what can be done with them.
namespace zizo {

std::string_view word_for(ControlType type); // "button", "checkbox"
std::optional<ControlType> type_for(std::string_view role);

extern const std::vector<ControlType> interactive_types, field_types, written_types;

inline bool has_mark(ControlType type) {
    return type == ControlType::check_box || type == ControlType::radio_button;
}
inline bool is_field(ControlType type) { return std::ranges::count(field_types, type) > 0; }
bool takes_value(const AccessibleNode& node);
// Fields, and switches: the text beside them says what they are.
bool may_have_label(ControlType type);
// Most programs call a drop-down list by what is chosen in it.
bool lacks_own_name(const AccessibleNode& node);
inline bool lies_in(const AccessibleNode& node, const ElementReference& holder) {
    return std::ranges::count(node.holders, holder, &AccessibleHolder::reference) > 0;
}
inline bool lies_in(const AccessibleNode& node, ControlType holder) {
    return std::ranges::count(node.holders, holder, &AccessibleHolder::type) > 0;
}
// Which is shown within the window, the last holder.
inline bool lies_in_dialog(const AccessibleNode& node) {
    const auto is_dialog = [](const AccessibleHolder& holder) { return holder.type == ControlType::window; };
    return !node.in_page &&
           std::ranges::any_of(node.holders | std::views::reverse | std::views::drop(1), is_dialog);
}
inline bool is_in_sight(const AccessibleNode& node) { return !node.offscreen && !node.box.empty(); }

// In small letters, and with the quotes, dashes and blanks that a keyboard has. For whoever looks for a part
// of a text, or for what isn't a name.
std::string plain_signs(std::string_view text);
// As people call it: likewise, without last signs, a shortcut or a count in brackets, and once. "inbox"
std::string plain_name(std::string_view name);
bool has_ending(std::string_view file); // "offer.odt", but not "2.4"

} // namespace zizo
