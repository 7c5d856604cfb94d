// AT-SPI's roles and states.
#include "platform/linux/atspi/accessible_kind.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

namespace zizo {

namespace {

const std::vector<std::pair<ControlType, std::vector<Role>>> kinds = {
    {ControlType::button, {Role::push_button, Role::toggle_button, Role::button_with_menu}},
    {ControlType::calendar, {Role::calendar, Role::date_editor}},
    {ControlType::check_box, {Role::check_box, Role::switch_button}},
    {ControlType::radio_button, {Role::radio_button}},
    {ControlType::combo_box, {Role::combo_box}},
    {ControlType::edit, {Role::text, Role::password_text, Role::autocomplete, Role::edit_bar, Role::entry}},
    {ControlType::hyperlink, {Role::link}},
    {ControlType::image, {Role::icon, Role::image}},
    {ControlType::text, {Role::label, Role::static_text, Role::paragraph, Role::caption, Role::heading}},
    {ControlType::list, {Role::list, Role::list_box}},
    {ControlType::list_item, {Role::list_item}},
    {ControlType::tree, {Role::tree, Role::tree_table}},
    {ControlType::tree_item, {Role::tree_item}},
    {ControlType::table, {Role::table}},
    {ControlType::data_item, {Role::table_cell, Role::table_row}},
    {ControlType::header, {Role::header}},
    {ControlType::header_item,
     {Role::column_header, Role::row_header, Role::table_column_header, Role::table_row_header}},
    {ControlType::menu_bar, {Role::menu_bar}},
    {ControlType::menu, {Role::menu, Role::popup_menu}},
    {ControlType::menu_item,
     {Role::menu_item, Role::check_menu_item, Role::radio_menu_item, Role::tearoff_menu_item}},
    {ControlType::tab, {Role::page_tab_list}},
    {ControlType::tab_item, {Role::page_tab}},
    {ControlType::tool_bar, {Role::tool_bar}},
    {ControlType::tool_tip, {Role::tool_tip}},
    {ControlType::status_bar, {Role::status_bar}},
    {ControlType::title_bar, {Role::title_bar}},
    {ControlType::slider, {Role::slider}},
    {ControlType::spinner, {Role::spin_button}},
    {ControlType::scroll_bar, {Role::scroll_bar}},
    {ControlType::progress_bar, {Role::progress_bar, Role::level_bar}},
    {ControlType::separator, {Role::separator}},
    {ControlType::window, {Role::frame, Role::dialog, Role::alert, Role::file_chooser, Role::window}},
    {ControlType::document,
     {Role::terminal, Role::document_frame, Role::document_spreadsheet, Role::document_presentation,
      Role::document_text, Role::document_web, Role::document_email}},
    {ControlType::group,
     {Role::panel, Role::section, Role::form, Role::footer, Role::grouping, Role::info_bar, Role::block_quote,
      Role::article, Role::landmark}},
    {ControlType::pane,
     {Role::filler, Role::internal_frame, Role::layered_pane, Role::root_pane, Role::scroll_pane,
      Role::split_pane, Role::viewport}},
    {ControlType::custom, {Role::drawing_area}},
};

} // namespace

bool has_number(ControlType type) {
    return type == ControlType::slider || type == ControlType::spinner || type == ControlType::scroll_bar ||
           type == ControlType::progress_bar;
}

bool is_control(ControlType type) {
    using enum ControlType;
    return std::ranges::count(std::array{button, hyperlink, menu_item, list_item, tree_item, tab_item,
                                         check_box, radio_button, combo_box, edit, spinner, slider, calendar,
                                         scroll_bar},
                              type) > 0;
}

ControlType control_type_of(Role role, Role parent) {
    // Some programs call an item that opens a menu a menu, and the items of a tree cells.
    if (role == Role::menu && (parent == Role::menu_bar || parent == Role::menu))
        return ControlType::menu_item;
    if (role == Role::table_cell && (parent == Role::tree || parent == Role::tree_table))
        return ControlType::tree_item;
    // A part of Firefox itself that is shown in its window, such as a question about a page.
    if (role == Role::panel && parent == Role::internal_frame) return ControlType::window;
    // To Qt each button that stays down is a checkbox.
    if (role == Role::check_box && parent == Role::tool_bar) return ControlType::button;

    const auto kind = std::ranges::find_if(
        kinds, [role](const auto& kind) { return std::ranges::count(kind.second, role) > 0; });
    return kind == kinds.end() ? ControlType::unknown : kind->first;
}

} // namespace zizo
