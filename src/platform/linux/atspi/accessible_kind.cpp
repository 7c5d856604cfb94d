// AT-SPI's roles and states.
#include "platform/linux/atspi/accessible_kind.h"

#include <algorithm>
#include <array>

namespace zizo {

bool has_number(ControlType type) {
    return type == ControlType::slider || type == ControlType::spinner || type == ControlType::scroll_bar ||
           type == ControlType::progress_bar;
}

bool is_control(ControlType type) {
    using enum ControlType;
    return std::ranges::count(std::array{button, split_button, hyperlink, menu_item, list_item, tree_item,
                                         tab_item, check_box, radio_button, combo_box, edit, spinner, slider,
                                         calendar, scroll_bar},
                              type) > 0;
}

ControlType control_type_of(Role role, Role parent) {
    // Some programs call an item that opens a menu a menu, and the items of a tree cells.
    if (role == Role::menu && (parent == Role::menu_bar || parent == Role::menu))
        return ControlType::menu_item;
    if (role == Role::table_cell && (parent == Role::tree || parent == Role::tree_table))
        return ControlType::tree_item;
    // To Qt each button that stays down is a checkbox.
    if (role == Role::check_box && parent == Role::tool_bar) return ControlType::button;

    switch (role) {
    case Role::push_button:
    case Role::toggle_button:
        return ControlType::button;
    case Role::button_with_menu:
        return ControlType::split_button;
    case Role::calendar:
    case Role::date_editor:
        return ControlType::calendar;
    case Role::check_box:
    case Role::switch_button:
        return ControlType::check_box;
    case Role::radio_button:
        return ControlType::radio_button;
    case Role::combo_box:
        return ControlType::combo_box;
    case Role::text:
    case Role::password_text:
    case Role::autocomplete:
    case Role::edit_bar:
    case Role::entry:
        return ControlType::edit;
    case Role::link:
        return ControlType::hyperlink;
    case Role::icon:
    case Role::image:
        return ControlType::image;
    case Role::label:
    case Role::static_text:
    case Role::paragraph:
    case Role::caption:
    case Role::heading:
        return ControlType::text;

    case Role::list:
    case Role::list_box:
        return ControlType::list;
    case Role::list_item:
        return ControlType::list_item;
    case Role::tree:
    case Role::tree_table:
        return ControlType::tree;
    case Role::tree_item:
        return ControlType::tree_item;
    case Role::table:
        return ControlType::table;
    case Role::table_cell:
    case Role::table_row:
        return ControlType::data_item;
    case Role::header:
        return ControlType::header;
    case Role::column_header:
    case Role::row_header:
    case Role::table_column_header:
    case Role::table_row_header:
        return ControlType::header_item;

    case Role::menu_bar:
        return ControlType::menu_bar;
    case Role::menu:
    case Role::popup_menu:
        return ControlType::menu;
    case Role::menu_item:
    case Role::check_menu_item:
    case Role::radio_menu_item:
    case Role::tearoff_menu_item:
        return ControlType::menu_item;
    case Role::page_tab_list:
        return ControlType::tab;
    case Role::page_tab:
        return ControlType::tab_item;
    case Role::tool_bar:
        return ControlType::tool_bar;
    case Role::tool_tip:
        return ControlType::tool_tip;
    case Role::status_bar:
        return ControlType::status_bar;
    case Role::title_bar:
        return ControlType::title_bar;

    case Role::slider:
        return ControlType::slider;
    case Role::spin_button:
        return ControlType::spinner;
    case Role::scroll_bar:
        return ControlType::scroll_bar;
    case Role::progress_bar:
    case Role::level_bar:
        return ControlType::progress_bar;
    case Role::separator:
        return ControlType::separator;

    case Role::frame:
    case Role::dialog:
    case Role::alert:
    case Role::file_chooser:
    case Role::window:
        return ControlType::window;
    case Role::terminal:
    case Role::document_frame:
    case Role::document_spreadsheet:
    case Role::document_presentation:
    case Role::document_text:
    case Role::document_web:
    case Role::document_email:
        return ControlType::document;
    case Role::panel:
    case Role::section:
    case Role::form:
    case Role::footer:
    case Role::grouping:
    case Role::info_bar:
    case Role::block_quote:
    case Role::article:
    case Role::landmark:
        return ControlType::group;
    case Role::filler:
    case Role::internal_frame:
    case Role::layered_pane:
    case Role::root_pane:
    case Role::scroll_pane:
    case Role::split_pane:
    case Role::viewport:
        return ControlType::pane;
    case Role::drawing_area:
        return ControlType::custom;
    }
    return ControlType::unknown;
}

} // namespace zizo
