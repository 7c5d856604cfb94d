#pragma once

#include "desktop/keyboard.h"
#include "overlay/copied_text.h"
#include "overlay/mended_text.h"
#include "platform/field_text.h"
#include "platform/user_activity.h"

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Where the user writes.
struct UsersCaret {
    std::string text;                     // of his field
    std::size_t place = 0;                // in characters
    std::shared_ptr<FieldText> told_by{}; // null: it was copied
};

// What Quill took out of another program.
struct TakenText {
    std::string text;            // as the program gave it, with its line ends
    bool whole_field = false;    // nothing was selected
    bool has_more = false;       // a picture, a link, a mention: pasting a text over it would remove that
    bool is_formatted = false;   // or has more
    bool is_in_page = false;     // where words can be replaced by themselves
    bool outlasts_paste = false; // what is pasted is added to it
    UsersCaret caret{};          // if nothing was selected
};

// Copies what is selected in the program that has the keyboard, and pastes over it, as its user would.
struct QuillHands {
    struct Place {
        const DesktopWindow& window;
        TextKeys keys;
        std::shared_ptr<FieldText> field{}; // null: the program tells of none
    };
    struct Copied {
        bool anything = false; // an empty text too
        std::optional<std::string> text{};
    };
    using Stop = const std::stop_token&;

    Place place_in(const DesktopWindow& window, Stop stop) const;
    Result<> press(std::string_view combo) const { return keyboard.press_key_combo(combo); }
    Result<> extend_selection(std::string_view arrow, std::size_t steps, Stop stop,
                              const std::vector<std::vector<Key>>& then = {}) const; // at once

    // Empty when there is nothing to copy.
    Result<std::string> copy(const DesktopWindow& window, Stop stop) const;
    CopiedText last_copy() const { return described(clipboard.content().value_or(ClipboardContent())); }
    bool is_in_page(const Place& place) const { // what was copied last
        return !place.keys.is_editor && !place.keys.is_document && clipboard.form("text/html");
    }
    // In three steps, for who selects meanwhile.
    Result<std::string> mark_clipboard(Stop stop) const;
    Result<Copied> copy_over(std::string_view marker, Stop stop) const;
    Result<Copied> wait_for_copy(std::string_view marker, Stop stop) const;

    // What screen readers are told, line by line without empty ones. None: they aren't.
    std::optional<std::string> told_selection(const Place& place, Stop stop) const;

    // None: the program doesn't tell, or something is selected.
    std::optional<UsersCaret> told_caret(const Place& place, Stop stop) const;
    // Where it was, in a text that is `now` another one.
    Result<> put_back(const UsersCaret& caret, std::string_view now, const Place& place, Stop stop) const;

    Result<> paste_over(std::string_view wanted, std::string_view text, const Place& place, Stop stop) const;
    Result<> has_stayed_in_front(const DesktopWindow& window) const;

    DesktopWindows& windows;
    Input& input;
    Keyboard& keyboard;
    Clipboard& clipboard;
    UserActivity& activity;
};

Result<> pause(Milliseconds duration, const std::stop_token& stop);
std::unexpected<Failure> clipboard_unavailable(const Failure& why);
std::string with_line_feeds(std::string text); // in place of CRLF and CR
std::string with_plain_blanks(std::string_view text);

} // namespace zizo
