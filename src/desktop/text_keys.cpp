#include "desktop/text_keys.h"

#include "base/text.h"
#include "desktop/app_text.h"

#include <algorithm>

namespace zizo {

namespace {

using Meaning = TextKeys::Meaning;

constexpr int most_looks = 5; // at a program that hangs

constexpr TextKeys field;
// A page or a form: Enter alone would send a chat's message.
constexpr TextKeys field_with_lines{.line_break = "shift+enter"};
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
constexpr TextKeys terminal{
    .meaning = Meaning::shell_commands, .copy = "", .paste = "ctrl+shift+v", .asks_about_lines = true};
constexpr TextKeys old_terminal{
    .meaning = Meaning::shell_commands, .copy = "", .paste = "shift+insert", .pastes_marked = true};
// Most terminals have this shortcut. Some paste by it what is marked, others what was copied.
constexpr TextKeys any_terminal{.meaning = Meaning::shell_commands,
                                .copy = "",
                                .paste = "shift+insert",
                                .pastes_marked = true,
                                .asks_about_lines = true};
constexpr TextKeys untold{.meaning = Meaning::unknown,
                          .copy = "",
                          .paste = "shift+insert",
                          .pastes_marked = true,
                          .asks_about_lines = true};
// A drawing with texts, or another computer's screen, with a terminal perhaps.
constexpr TextKeys drawn{.meaning = Meaning::unknown, .copy = ""};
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

const TextKeys* keys_by_name(const DesktopWindow& window) {
    const std::string program = lower_case(window.program), class_name = lower_case(window.class_name);
    if (is_one_of(program, like_vim)) return &vim;
    if (is_one_of(program, like_emacs)) return &emacs;
    if (is_one_of(program, old_terminals)) return &old_terminal;
    if (app_kind_for_exe(program) == AppKind::terminal) return &terminal;
    if (class_name.contains("term")) return &any_terminal;
    if (is_one_of(program, sheets) || class_name == "libreoffice-calc") return &sheet;
    if (is_one_of(program, documents)) return &document;
    if (program == "lyx") return &lyx;
    if (is_one_of(program, marked_up_editors)) return &marked_up;
    if (is_one_of(program, plain_editors)) return &editor;
    return app_kind_for_exe(program) == AppKind::editor ? &code_editor : nullptr;
}

// Browsers and mail programs, and Tk, whose programs are forms that tell nothing to screen readers.
bool is_surely_no_terminal(const DesktopWindow& window) {
    return window.ours || app_kind_for_exe(window.program) != AppKind::other ||
           has_loaded(window.process, "/libtk8");
}

bool takes_text(const FocusedControl& control) {
    return control.kind == FocusedControl::Kind::line || control.kind == FocusedControl::Kind::lines;
}

bool may_be_terminal(const FocusedControl& control, const DesktopWindow& window) {
    return control.kind == FocusedControl::Kind::unknown ||
           (!takes_text(control) && holds_pseudo_terminal(window.process));
}

TextKeys keys_for(const FocusedControl& control, const DesktopWindow& window) {
    if (!is_surely_no_terminal(window)) {
        if (may_be_terminal(control, window)) return untold;
        if (control.kind == FocusedControl::Kind::beside) return drawn;
    }
    TextKeys keys = control.kind == FocusedControl::Kind::lines ? field_with_lines : field;
    // Letters are commands in many a page, and a space presses the button that has the keyboard.
    keys.completes = control.completes || !takes_text(control);
    if (control.goes_by_line) keys.to_begin = "home", keys.to_end = "end";
    return keys;
}

} // namespace

// Pages have no buttons that take keys.
Pace pace_in(const DesktopWindow& window, const std::function<FocusedControl()>& control) {
    const bool is_for_text = app_kind_for_exe(window.program) != AppKind::other || keys_by_name(window) ||
                             has_loaded(window.process, "/resources.pak"); // built on Chromium
    const bool reads_on = is_for_text || takes_text(control()) || holds_pseudo_terminal(window.process);
    return reads_on ? Pace::of_program : Pace::of_hand;
}

TextKeys::Meaning meaning_by_name(const DesktopWindow& window) {
    const TextKeys* known = keys_by_name(window);
    return known ? known->meaning : Meaning::text;
}

TextKeys text_keys_of(const DesktopWindow& window, KeyboardFocus& focus, std::stop_token stop) {
    const TextKeys* known = keys_by_name(window);
    const bool may_hold_terminal = !known || (known->is_editor && !known->is_document);
    if (!may_hold_terminal) return *known;
    const FocusedControl control = focus.control_in(window, std::move(stop));
    if (control.kind == FocusedControl::Kind::terminal) return any_terminal;
    if (!known) {
        TextKeys keys = keys_for(control, window);
        keys.pace = pace_in(window, [&] { return control; });
        return keys;
    }
    // Few toolkits know what a terminal is.
    const bool is_drawn_terminal =
        control.kind == FocusedControl::Kind::beside && holds_pseudo_terminal(window.process);
    return control.hangs || is_drawn_terminal ? untold : *known;
}

bool types_into_terminal(const DesktopWindow& window, KeyboardFocus& focus, std::stop_token stop) {
    if (app_kind_for_exe(window.program) == AppKind::terminal) return true;
    // Nobody waits here for a key that he has pressed, so that a busy program gets more time.
    FocusedControl control = focus.control_in(window, stop);
    for (int looks = 1; control.hangs && looks < most_looks; ++looks)
        control = focus.control_in(window, stop);
    if (control.kind == FocusedControl::Kind::terminal) return true;
    return may_be_terminal(control, window) &&
           (!is_surely_no_terminal(window) || holds_pseudo_terminal(window.process));
}

// GTK 3 tells of all its fields but this one, so that none seems to have the keyboard.
bool types_into_cell(const DesktopWindow& window, KeyboardFocus& focus, std::stop_token stop) {
    if (!has_loaded(window.process, "/libgtk-3")) return false;
    const auto kind = focus.control_in(window, std::move(stop)).kind;
    return kind == FocusedControl::Kind::unknown || kind == FocusedControl::Kind::somewhere;
}

bool is_launcher(const DesktopWindow& window, std::span<const DesktopWindow> open) {
    static constexpr std::string_view known[] = {
        "krunner",   "xfce4-appfinder", "xfrun4",  "rofi",   "dmenu", "gmrun",  "lxqt-runner",
        "ulauncher", "albert",          "synapse", "kupfer", "wofi",  "fuzzel", "fbrun"};
    const auto is_from_the_same = [&](const DesktopWindow& other) {
        return other.part_of_desktop && other.process == window.process && window.process != 0;
    };
    return window.part_of_desktop || is_one_of(lower_case(window.program), known) ||
           std::ranges::any_of(open, is_from_the_same);
}

} // namespace zizo
