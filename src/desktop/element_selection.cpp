// What is there already where a run is about to type.
#include "base/outside_text.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "desktop/element_kinds.h"
#include "desktop/elements.h"
#include "platform/sheet_cells.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

namespace zizo {

namespace {

// "AB12"
std::optional<CellPlace> place_of_cell(std::string_view name) {
    static const RegularExpression letters_and_number("^([A-Z]{1,3})([0-9]{1,7})$");
    const auto found = letters_and_number.find(name);
    if (!found) return std::nullopt;
    std::int32_t column = 0;
    for (const char letter : *found->groups[1])
        column = column * 26 + (letter - 'A' + 1);
    return CellPlace{std::atoi(std::string(*found->groups[2]).c_str()) - 1, column - 1};
}

// An empty field leaves the cell under it as it is.
std::vector<CellPlace> cells_for(std::string_view rows, CellPlace place) {
    std::vector<CellPlace> cells;
    const std::int32_t first_column = place.column;
    for (const std::string_view row : split_lines(rows)) {
        for (const std::string_view field : split(row, "\t")) {
            if (!field.empty()) cells.push_back(place);
            ++place.column;
        }
        place = {place.row + 1, first_column};
    }
    return cells;
}

} // namespace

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

Result<std::string> Elements::covered_by(std::string_view rows) {
    const Nodes cells = ask({.types = {ControlType::data_item}, .limit = time_to_act});
    const auto chosen = std::ranges::find_if(
        cells, [](const AccessibleNode& cell) { return cell.has_focus || cell.selected; });
    const auto first = chosen == cells.end() ? std::nullopt : place_of_cell(chosen->name);
    if (!first || chosen->holders.empty()) return fail("the chosen cell can't be read");
    const auto filled =
        TRY(first_filled_cell(chosen->holders.front().reference, cells_for(rows, *first), 1s, stop_));
    if (!filled) return "";
    return fmt::format("{}, which holds \"{}\"", filled->name,
                       truncate_ellipsis(on_one_line(filled->value), 120));
}

ElementFinder::Nodes Elements::texts_with_keyboard() {
    Nodes texts = ask({.types = {ControlType::document, ControlType::edit, ControlType::text},
                       .hidden_too = false,
                       .limit = 1s});
    std::erase_if(texts, std::not_fn(&AccessibleNode::has_focus));
    return texts;
}

} // namespace zizo
