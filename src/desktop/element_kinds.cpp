/*
 * Translates between control types and the words for them, sorts the types into groups, and brings
 * texts into a form that can be compared. The lists decide what a search asks for and, through
 * is_field, which controls may borrow a label. plain_signs evens out the characters alone and
 * serves the search for a part of a text, while plain_name builds on it and cuts additions too, so
 * both sides of a comparison must go through the same one.
 */
#include "desktop/element_kinds.h"

#include "base/regular_expression.h"
#include "base/text.h"

#include <filesystem>

namespace zizo {

namespace {

struct Role {
    ControlType type;
    std::string_view word;
};

// In the order of the types.
constexpr std::string_view role_words[] = {
    "control",  "button",     "calendar",  "checkbox", "combobox", "edit",        "link",    "image",
    "listitem", "list",       "menu",      "menubar",  "menuitem", "progressbar", "radio",   "scrollbar",
    "slider",   "spinner",    "statusbar", "tab",      "tabitem",  "text",        "toolbar", "tooltip",
    "tree",     "treeitem",   "custom",    "group",    "dataitem", "document",    "window",  "pane",
    "header",   "headeritem", "table",     "titlebar", "separator"};
// Catches a missing or surplus word, but not two that are swapped: word_for and type_for both take
// the position as the type.
static_assert(std::size(role_words) == std::size_t(ControlType::separator) + 1);

// What else the model may call them. "tab" means the tabs, not the bar that holds them.
constexpr Role other_words[] = {
    {ControlType::button, "splitbutton"}, // which has a menu too
    {ControlType::check_box, "check"},
    {ControlType::combo_box, "combo"},
    {ControlType::combo_box, "dropdown"},
    {ControlType::edit, "input"},
    {ControlType::edit, "field"},
    {ControlType::edit, "textbox"},
    {ControlType::hyperlink, "hyperlink"},
    {ControlType::list_item, "item"},
    {ControlType::radio_button, "radiobutton"},
    {ControlType::tab_item, "tab"},
    {ControlType::text, "label"},
    {ControlType::data_item, "cell"},
    {ControlType::document, "editor"},
};

} // namespace

std::string_view word_for(ControlType type) { return role_words[std::size_t(type)]; }

std::optional<ControlType> type_for(std::string_view role) {
    constexpr ControlType shown[] = {ControlType::image, ControlType::list, ControlType::menu,
                                     ControlType::text, ControlType::window};
    const std::string word = lower_case(role);
    // The other words go first, or "tab" would be found among the role words and mean the bar.
    const auto* other = std::ranges::find(other_words, word, &Role::word);
    if (other != std::end(other_words)) return other->type;
    const auto* told = std::ranges::find(role_words, word);
    if (told == std::end(role_words)) return std::nullopt;
    const auto type = ControlType(told - role_words);
    // A word like "pane" is known but gives none, as it is in neither list, and collect then
    // searches without a type.
    const bool is_asked_for =
        std::ranges::count(interactive_types, type) + std::ranges::count(shown, type) > 0;
    return is_asked_for ? std::optional(type) : std::nullopt;
}

// Both the default of a search and a list of roles that type_for accepts, so an addition here
// changes both. Like the two lists below, it is filled at program start and mustn't be used by
// initializers in other files.
const std::vector<ControlType> interactive_types{
    ControlType::button,    ControlType::check_box, ControlType::combo_box, ControlType::edit,
    ControlType::hyperlink, ControlType::list_item, ControlType::menu_item, ControlType::radio_button,
    ControlType::slider,    ControlType::spinner,   ControlType::tab,       ControlType::tab_item,
    ControlType::tree_item, ControlType::data_item, ControlType::document,
};

const std::vector<ControlType> field_types{ControlType::edit, ControlType::combo_box, ControlType::spinner,
                                           ControlType::slider};

// note_pictured_values reads these. Unlike the fields, they include documents and table cells, but
// neither combo boxes nor sliders.
const std::vector<ControlType> written_types{ControlType::edit, ControlType::document, ControlType::data_item,
                                             ControlType::spinner};

bool may_have_label(ControlType type) { return is_field(type) || type == ControlType::check_box; }

bool lacks_own_name(const AccessibleNode& node) {
    // With "German" as both name and value, the name is merely the choice. "Language" with the
    // value "German" is a name of its own.
    if (node.type == ControlType::combo_box && (node.value.empty() || node.value == node.name)) return true;
    return node.name.empty() && may_have_label(node.type);
}

bool takes_value(const AccessibleNode& node) {
    // Comes first because these two may report a value as well, which has_value would let through.
    if (node.type == ControlType::progress_bar || node.type == ControlType::scroll_bar) return false;
    return node.has_value || is_field(node.type) || node.type == ControlType::document ||
           node.type == ControlType::calendar;
}

std::string plain_signs(std::string_view text) {
    std::string plain;
    for (const char32_t sign : to_characters(fold_look_alikes(text)))
        append_character(plain, keyboard_sign(sign));
    return plain;
}

// Labels end in a colon, and what opens a dialog in dots. Menus may add blanks.
std::string plain_name(std::string_view name) {
    // The group repeats up to the end, so several additions go at once: "Save as... (Ctrl+S)"
    // becomes "save as". Case is ignored because plain_signs has made the text small by then.
    static const RegularExpression added(
        R"((?:[\s:*›»▸▾.]|\((?:[\d.,\s]+|(?:Ctrl|Control|Shift|Alt|Super|Meta)\+[^)]*|F\d+)\)|)"
        R"(\s(?:(?:Ctrl|Control|Shift|Alt|Super|Meta)\+)+\S+)+$)",
        RegularExpression::Case::ignored);
    constexpr std::size_t longest_with_additions = 200;
    std::string plain = plain_signs(trim(name));
    // As GTK 4 tells the label of a button.
    const std::size_t half = plain.size() / 2;
    // "send send" has 9 bytes, so half is 4 and "send" remains. This precedes the cut below, as
    // "send... send..." would no longer be a doubled text after it.
    if (half > 0 && plain == plain.substr(0, half) + " " + plain.substr(0, half)) plain.resize(half);
    const auto found = plain.size() <= longest_with_additions ? added.find(plain) : std::nullopt;
    // A name that consists of such signs alone, like "..." or "(2)", is kept, or it would end up
    // empty.
    if (found && found->begin > 0) plain.resize(found->begin);
    return plain;
}

bool has_ending(std::string_view file) {
    const std::string ending = std::filesystem::path(trim(file)).extension();
    // The size is checked first, since "report." has just a dot as its extension and nothing
    // behind it.
    return ending.size() > 1 && is_letter(ending[1]);
}

} // namespace zizo
