#include "desktop/text_keys.h"

#include "base/text.h"
#include "desktop/app_text.h"

#include <algorithm>

namespace zizo {

namespace {

using Meaning = TextKeys::Meaning;

// A page or a form: Enter alone would send a chat's message.
constexpr TextKeys field;
constexpr TextKeys editor{.is_editor = true};
constexpr TextKeys code_editor{.copies_line = true, .is_editor = true};
// Nothing is selected for the user there: notes are copied without a sign of their headings and links, and in
// TeXstudio an arrow doesn't leave the caret at the end of a selection.
constexpr TextKeys marked_up{.is_editor = true, .is_document = true};
// Its usual paste joins the lines.
constexpr TextKeys lyx{.paste = "ctrl+shift+v", .is_editor = true, .is_document = true};
constexpr TextKeys document{.line_break = "enter", .is_document = true};
// Enter would take what the cell suggests behind the caret.
constexpr TextKeys sheet{.asks_about_lines = true, .line_break = "delete, enter", .is_document = true};
constexpr TextKeys terminal{.meaning = Meaning::shell_commands,
                            .copy = "",
                            .paste = "ctrl+shift+v",
                            .asks_about_lines = true,
                            .line_break = "enter"};
constexpr TextKeys old_terminal{.meaning = Meaning::shell_commands,
                                .copy = "",
                                .paste = "shift+insert",
                                .pastes_marked = true,
                                .line_break = "enter"};
constexpr TextKeys vim{.meaning = Meaning::editor_commands, .copy = "", .paste = ""};
constexpr TextKeys emacs{.meaning = Meaning::editor_commands, .copy = "", .paste = "shift+insert"};

constexpr std::string_view like_vim[] = {"vim",     "gvim",     "vim.gtk3", "vim.gtk", "vim.gnome",
                                         "vim.exe", "gvim.exe", "nvim-qt",  "neovide"};
constexpr std::string_view like_emacs[] = {"emacs", "emacs-gtk", "emacs-lucid", "emacs-pgtk", "xemacs"};
constexpr std::string_view old_terminals[] = {"xterm", "uxterm", "urxvt", "rxvt", "st"};
constexpr std::string_view plain_editors[] = {"mousepad",   "gedit",   "gnome-text-editor", "notepad.exe",
                                              "featherpad", "leafpad", "l3afpad",           "pluma",
                                              "xed",        "retext"};
constexpr std::string_view sheets[] = {"excel.exe", "gnumeric", "calligrasheets", "et"};
constexpr std::string_view documents[] = {"winword.exe",   "powerpnt.exe",  "soffice",       "soffice.bin",
                                          "libreoffice",   "abiword",       "wps",           "wpp",
                                          "calligrawords", "calligrastage", "desktopeditors"};
constexpr std::string_view marked_up_editors[] = {"texstudio", "zim", "gnote"};

} // namespace

const TextKeys& text_keys_of(const DesktopWindow& window) {
    const std::string program = lower_case(window.program), class_name = lower_case(window.class_name);
    if (is_one_of(program, like_vim)) return vim;
    if (is_one_of(program, like_emacs)) return emacs;
    if (is_one_of(program, old_terminals)) return old_terminal;
    // A key would interrupt what runs in a terminal, so one that we don't know by name counts too.
    if (app_kind_for_exe(program) == AppKind::terminal || class_name.contains("term")) return terminal;
    if (is_one_of(program, sheets) || class_name == "libreoffice-calc") return sheet;
    if (is_one_of(program, documents)) return document;
    if (program == "lyx") return lyx;
    if (is_one_of(program, marked_up_editors)) return marked_up;
    if (is_one_of(program, plain_editors)) return editor;
    return app_kind_for_exe(program) == AppKind::editor ? code_editor : field;
}

} // namespace zizo
