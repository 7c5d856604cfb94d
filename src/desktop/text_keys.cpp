#include "desktop/text_keys.h"

#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

using Meaning = TextKeys::Meaning;

constexpr int most_looks = 5; // at a program that hangs

constexpr TextKeys field;
// A page or a form: Enter alone would send a chat's message.
constexpr TextKeys field_with_lines{.line_break = "shift+enter"};
// Enter alone would indent the next line like the one before.
constexpr TextKeys editor{.line_break = "shift+enter", .is_editor = true};
constexpr TextKeys code_editor{.copies_line = true, .is_editor = true, .completes = true};
// Nothing is selected for the user there: notes are copied without a sign of their headings and links, and in
// TeXstudio an arrow doesn't leave the caret at the end of a selection.
constexpr TextKeys marked_up{.is_editor = true, .is_document = true, .completes = true};
// Its usual paste joins the lines.
constexpr TextKeys lyx{.paste = "ctrl+shift+v", .is_editor = true, .is_document = true, .completes = true};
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

struct KnownPrograms {
    AppKind kind;
    const TextKeys* keys; // null: each of their controls has its own
    std::string_view names;
};

// A program may be started under several names: its own, its package's, that of the binary behind a starter
// script.
constexpr KnownPrograms known_programs[] = {
    {AppKind::browser, nullptr,
     "chrome google-chrome chromium chromium-browser msedge microsoft-edge firefox firefox-esr "
     "firefox-bin librewolf brave brave-browser opera vivaldi vivaldi-bin epiphany epiphany-browser "
     "falkon konqueror"},
    {AppKind::office, nullptr, "oosplash evolution thunderbird thunderbird-bin"},
    {AppKind::office, &sheet, "gnumeric calligrasheets et"},
    {AppKind::office, &document,
     "soffice soffice.bin libreoffice abiword wps wpp calligrawords calligrastage desktopeditors"},
    {AppKind::editor, &vim, "vim gvim vim.gtk3 vim.gtk vim.gnome nvim-qt neovide"},
    {AppKind::editor, &emacs, "emacs emacs-gtk emacs-lucid emacs-pgtk xemacs"},
    {AppKind::editor, &editor, "mousepad gedit gnome-text-editor leafpad l3afpad pluma xed"},
    {AppKind::editor, &marked_up, "texstudio"},
    {AppKind::editor, &code_editor,
     "code code-oss codium vscodium cursor sublime_text kate kwrite geany idea jetbrains-idea "
     "jetbrains-pycharm pycharm clion webstorm qtcreator kdevelop gnome-builder zed zed-editor scite "
     "codeblocks bluefish featherpad"},
    {AppKind::terminal, &old_terminal, "xterm uxterm urxvt rxvt st"},
    {AppKind::terminal, &terminal,
     "gnome-terminal kgx gnome-console gnome-terminal-server ptyxis konsole xfce4-terminal mate-terminal "
     "lxterminal qterminal terminator tilix alacritty kitty wezterm-gui foot terminology guake tilda "
     "yakuake cool-retro-term ghostty"},
    {AppKind::other, &code_editor, "retext"},
    {AppKind::other, &marked_up, "zim gnote"},
    {AppKind::other, &lyx, "lyx"},
};

KnownPrograms known_program(std::string_view program) {
    const std::string name = lower_case(program);
    const auto* found = std::ranges::find_if(
        known_programs, [&](const KnownPrograms& each) { return is_one_of(name, split_words(each.names)); });
    return found == std::end(known_programs) ? KnownPrograms{AppKind::other} : *found;
}

const TextKeys* keys_by_name(const DesktopWindow& window) {
    if (is_calc(window)) return &sheet;
    const TextKeys* keys = known_program(window.program).keys;
    return !keys && lower_case(window.class_name).contains("term") ? &any_terminal : keys;
}

// Browsers and mail programs, and Tk, whose programs are forms that tell nothing to screen readers.
bool is_surely_no_terminal(const DesktopWindow& window) {
    return window.ours || app_kind_for_exe(window.program) != AppKind::other ||
           window.traits().is_silent_form;
}

bool takes_text(const FocusedControl& control) {
    return control.kind == FocusedControl::Kind::line || control.kind == FocusedControl::Kind::lines;
}

bool may_be_terminal(const FocusedControl& control, const DesktopWindow& window) {
    if (takes_text(control)) return false;
    const bool is_untold = control.kind == FocusedControl::Kind::unknown;
    return (is_untold && !is_surely_no_terminal(window)) || holds_pseudo_terminal(window.process);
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

std::string_view word_for(AppKind kind) {
    constexpr std::string_view words[] = {"browser", "office", "editor", "terminal", "other"};
    return words[std::size_t(kind)];
}

AppKind app_kind_for_exe(std::string_view program) { return known_program(program).kind; }

bool is_calc(const DesktopWindow& window) { return lower_case(window.class_name) == "libreoffice-calc"; }
bool is_writer(const DesktopWindow& window) { return lower_case(window.class_name) == "libreoffice-writer"; }

Pace pace_in(const DesktopWindow& window, const AskControl& ask) {
    // In one for files a list has the keyboard, and the first letter opens the field.
    const bool is_dialog = window.owner != 0;
    const bool is_for_text = !is_dialog && (app_kind_for_exe(window.program) != AppKind::other ||
                                            keys_by_name(window) || window.traits().is_made_of_pages);
    const bool reads_on = is_for_text || takes_text(ask()) || holds_pseudo_terminal(window.process);
    return reads_on ? Pace::of_program : Pace::of_hand;
}

TextKeys::Meaning meaning_by_name(const DesktopWindow& window) {
    const TextKeys* known = keys_by_name(window);
    return known ? known->meaning : Meaning::text;
}

TextKeys text_keys_of(const DesktopWindow& window, const AskControl& ask) {
    const TextKeys* known = keys_by_name(window);
    const bool may_hold_terminal = !known || (known->is_editor && !known->is_document);
    if (!may_hold_terminal) return *known;
    const FocusedControl control = ask();
    if (control.kind == FocusedControl::Kind::terminal) return any_terminal;
    if (!known) return keys_for(control, window);
    // Few toolkits know what a terminal is.
    const bool is_drawn_terminal =
        control.kind == FocusedControl::Kind::beside && holds_pseudo_terminal(window.process);
    return control.hangs || is_drawn_terminal ? untold : *known;
}

std::span<const KeyCombination> keys_that_paste() {
    static const KeyCombination all[] = {{.control = true, .key = "V"},
                                         {.control = true, .shift = true, .key = "V"},
                                         {.shift = true, .key = "Insert"}};
    return all;
}

bool types_into_terminal(const DesktopWindow& window, const AskControl& ask) {
    if (app_kind_for_exe(window.program) == AppKind::terminal) return true;
    // Nobody waits here for a key that he has pressed, so that a busy program gets more time.
    FocusedControl control = ask();
    for (int looks = 1; control.hangs && looks < most_looks; ++looks)
        control = ask();
    return control.kind == FocusedControl::Kind::terminal || may_be_terminal(control, window);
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
