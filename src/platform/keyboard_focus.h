#pragma once

#include "platform/accessibility.h"
#include "platform/desktop_windows.h"
#include "platform/field_text.h"

#include <functional>
#include <memory>
#include <stop_token>

namespace zizo {

class Input;

// What gets the keys that are pressed in a window.
struct FocusedControl {
    enum class Kind {
        unknown,   // nothing in the window tells that it takes text: it may be a terminal
        beside,    // another one than those that take text; what is written there is drawn by the program
        somewhere, // among some that take text, and none tells that it has the keyboard
        terminal,
        line,  // of text; Enter may send it
        lines, // of text
    };
    Kind kind = Kind::unknown;
    bool completes = false;    // what is typed
    bool goes_by_line = false; // no key leads to the beginning of the whole text
    bool hangs = false;        // the program, so that nothing is known of what it would tell
};

// From any thread. A program that hangs costs a tenth of a second, one that stops amid its answers a second
// at most.
class KeyboardFocus {
public:
    virtual ~KeyboardFocus() = default;
    virtual FocusedControl control_in(const DesktopWindow& window, std::stop_token stop = {}) = 0;
    // What that control holds. Null: the program tells of none that takes text.
    virtual std::unique_ptr<FieldText> text_in(const DesktopWindow&, std::stop_token = {}) { return nullptr; }
    // Some fields select all that is in them whenever they get the keyboard, and the next letter would
    // replace it. What this returns is called when the window has the keyboard again, and puts the caret back
    // to where it stands now, or behind the text where the program doesn't tell that. Empty: text is selected
    // already.
    using PutBack = std::function<void(std::stop_token)>;
    virtual PutBack keep_caret_in(const DesktopWindow&) { return {}; }
};

std::unique_ptr<KeyboardFocus> desktop_keyboard_focus(Input& input);

} // namespace zizo
