// What the user has begun where a run is about to type.
#include "base/regular_expression.h"
#include "base/text.h"
#include "desktop/elements.h"

#include <algorithm>

namespace zizo {

// Some programs still offer as selected what no longer is. So the field has to say so too.
std::string Elements::users_selection(Clipboard& clipboard) {
    if (!run_window().is_selection_users(window_.id)) return {};
    std::string selected = clipboard.selected_in(window_.id);
    if (selected.empty() || keyboard_.types_into_terminal(window_, stop_)) return {};
    const bool is_still_selected =
        std::ranges::any_of(texts_with_keyboard(), [&](const AccessibleNode& text) {
            return accessibility_.has_selected_text(text.reference, 1s, stop_) == true;
        });
    return is_still_selected ? selected : "";
}

// Whatever is typed there goes behind it, and is run with it.
std::string Elements::users_unsent_line() {
    static const RegularExpression prompt("[$#%>❯➜»] ");
    if (!run_window().is_selection_users(window_.id) || !keyboard_.types_into_terminal(window_, stop_))
        return {};
    const Nodes terminals = texts_with_keyboard();
    if (terminals.empty()) return {};
    const std::string line =
        accessibility_.line_before_caret(terminals.front().reference, 1s, stop_).value_or("");
    const auto found = prompt.find(line);
    return found ? std::string(trim(std::string_view(line).substr(found->end))) : "";
}

ElementFinder::Nodes Elements::texts_with_keyboard() {
    Nodes texts = ask({.types = {ControlType::document, ControlType::edit, ControlType::text},
                       .hidden_too = false,
                       .limit = 1s});
    std::erase_if(texts, std::not_fn(&AccessibleNode::has_focus));
    return texts;
}

} // namespace zizo
