#pragma once

#include "platform/input.h"
#include "platform/keyboard_focus.h"

#include <functional>
#include <span>
#include <string_view>

namespace zizo {

// What kind of program a text is going to. Its word is what the model and the pages see.
enum class AppKind { browser, office, editor, terminal, other };
std::string_view word_for(AppKind kind);
AppKind app_kind_for_exe(std::string_view program); // by its file name: "WINWORD.EXE", "gnome-text-editor"
// By the window's class: one process shows both, and any title may have the words.
bool is_calc(const DesktopWindow& window);
bool is_writer(const DesktopWindow& window);

// How a program takes text from the keyboard. There is one record for each kind of program and of control,
// and whoever copies, pastes or types asks it.
struct TextKeys {
    // What keys are in this program: in some a letter is a command. Unknown: it may be a terminal, so nothing
    // is pressed there that could do harm in one.
    enum class Meaning { text, editor_commands, shell_commands, unknown };

    Meaning meaning = Meaning::text;
    bool may_run_lines() const { return meaning == Meaning::shell_commands || meaning == Meaning::unknown; }
    std::string_view copy = "ctrl+c", paste = "ctrl+v"; // empty: there is none that is safe to press
    // When nothing is selected Copy takes the line of the caret, and in some the caret to its beginning.
    bool copies_line = false;
    bool pastes_marked = false;       // instead of what was copied
    bool asks_about_lines = false;    // a dialog may come before several lines are pasted
    std::string_view line_break = ""; // one combination after the other; empty: it might send what is there
    bool is_editor = false;           // all that it holds is text, unless it is for documents too
    bool is_document = false;         // with pictures, tables, styles or cells
    // It may close brackets, complete words and indent lines, or take letters for commands, so what is typed
    // there doesn't arrive as it was meant.
    bool completes = false;
    // Of the whole text.
    std::string_view to_begin = "ctrl+home", to_end = "ctrl+end";
};

// Asks the control that has the keyboard there. A busy program takes long to answer.
using AskControl = std::function<FocusedControl()>;
// What the program is known for decides, and for all others that control.
TextKeys text_keys_of(const DesktopWindow& window, const AskControl& ask);
// How fast it may be typed into.
Pace pace_in(const DesktopWindow& window, const AskControl& ask);
// For a window that hasn't the keyboard, where no control can tell.
TextKeys::Meaning meaning_by_name(const DesktopWindow& window);
// By which the user may paste, whatever program he is in.
std::span<const KeyCombination> keys_that_paste();
// Whether what is typed into a window now goes to a shell there, as in a terminal or an editor's own one.
bool types_into_terminal(const DesktopWindow& window, const AskControl& ask);
// Whether it is a launcher, which starts what is typed there: a panel's or the desktop's own, or one that is
// known by its name. `open` are all windows.
bool is_launcher(const DesktopWindow& window, std::span<const DesktopWindow> open);

} // namespace zizo
