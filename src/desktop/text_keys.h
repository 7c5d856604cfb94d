#pragma once

#include "platform/desktop_windows.h"

#include <string_view>

namespace zizo {

// How a program takes text from the keyboard. There is one record for each kind of program, and whoever
// copies, pastes or types asks it.
struct TextKeys {
    // What keys are in this program: in some a letter is a command.
    enum class Meaning { text, editor_commands, shell_commands };

    Meaning meaning = Meaning::text;
    std::string_view copy = "ctrl+c", paste = "ctrl+v"; // empty: there is none that is safe to press
    // When nothing is selected Copy takes the line of the caret, and in some the caret to its beginning.
    bool copies_line = false;
    bool pastes_marked = false;                  // instead of what was copied
    bool asks_about_lines = false;               // a dialog may come before several lines are pasted
    std::string_view line_break = "shift+enter"; // one combination after the other
    // All that an editor holds is text, unless it is for documents too. It may close brackets, complete words
    // and indent lines, so what is typed there doesn't arrive as it was meant.
    bool is_editor = false;
    bool is_document = false; // with pictures, tables, styles or cells
};

const TextKeys& text_keys_of(const DesktopWindow& window);

} // namespace zizo
