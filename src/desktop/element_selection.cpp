// What is there already where a run is about to type.
#include "base/regular_expression.h"
#include "base/text.h"
#include "desktop/element_kinds.h"
#include "desktop/elements.h"

#include <algorithm>

namespace zizo {

// Some programs still offer as selected what no longer is. So the field has to say so too, but for a letter,
// where only the paragraph with the caret is asked.
std::string Elements::users_selection(Clipboard& clipboard) {
    if (!run_window().is_selection_users(window_)) return {};
    std::string selected = clipboard.selected_in(window_.id);
    if (selected.empty() || keyboard_.types_into_terminal(window_, stop_)) return {};
    if (is_writer(window_)) return selected;
    const auto text = keyboard_.text_in(window_, stop_);
    return text && text->has_selection(stop_) == true ? selected : "";
}

// Whatever is typed there goes behind it, and is run with it.
std::string Elements::users_unsent_line() {
    static const RegularExpression prompt("[$#%>❯➜»] ");
    if (!run_window().is_selection_users(window_) || !keyboard_.types_into_terminal(window_, stop_))
        return {};
    const auto text = keyboard_.text_in(window_, stop_);
    const std::string line = text ? text->line_before_caret(stop_).value_or("") : "";
    const auto found = prompt.find(line);
    return found ? std::string(trim(std::string_view(line).substr(found->end))) : "";
}

// "Save as" marks it without its ending, which would stay behind the new one.
Result<> Elements::select_old_file_name(std::string_view new_one) {
    const bool names_file = new_one.starts_with('/') || new_one.starts_with("~/") || has_ending(new_one);
    if (window_.owner == 0 || !names_file) return {};
    const Nodes fields = texts_with_keyboard();
    if (fields.empty() && finds_nothing_at_all()) return select_content({}); // in a browser's own dialogs
    const auto old = std::ranges::find_if(fields, has_ending, &AccessibleNode::value);
    return old == fields.end() ? Result<>() : select_content(placed(*old));
}

std::string Elements::chosen_cell() {
    const Nodes filled = ask({.types = {ControlType::data_item}, .hidden_too = false, .limit = 1s});
    const auto chosen = std::ranges::find_if(filled, &AccessibleNode::has_focus);
    return chosen == filled.end() ? "" : chosen->value;
}

ElementFinder::Nodes Elements::texts_with_keyboard() {
    Nodes texts = ask({.types = {ControlType::document, ControlType::edit, ControlType::text},
                       .hidden_too = false,
                       .limit = 1s});
    std::erase_if(texts, std::not_fn(&AccessibleNode::has_focus));
    return texts;
}

} // namespace zizo
