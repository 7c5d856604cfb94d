#pragma once

#include "desktop/keyboard.h"
#include "platform/user_activity.h"

#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// What Quill took out of another program.
struct TakenText {
    std::string text;            // as the program gave it, with its line ends
    bool whole_field = false;    // nothing was selected
    bool has_more = false;       // a picture, a link, a mention: pasting a text over it would remove that
    bool is_in_page = false;     // where words can be replaced by themselves
    bool outlasts_paste = false; // what is pasted is added to it
};

std::string with_line_feeds(std::string text); // in place of CRLF and CR
Result<> can_replace_where_keys_are(TextKeys::Meaning meaning);
std::unexpected<Failure> would_be_lost(); // what else the text holds

// The selection in the program that has the keyboard, reached as its user would: by keys and the clipboard.
// What the user had copied is back when a call returns.
class QuillSelection {
public:
    QuillSelection(DesktopWindows& windows, Input& input, Keyboard& keyboard, Clipboard& clipboard,
                   UserActivity& activity)
        : windows_(windows), input_(input), keyboard_(keyboard), clipboard_(clipboard), activity_(activity) {}

    // The selection, else the whole field. Empty when there is neither. The caret stays where it was.
    Result<TakenText> take(const DesktopWindow& window, std::stop_token stop);

    // Exactly what was taken, and nothing when that isn't there any more. Fails as stopped when the user goes
    // on writing there meanwhile.
    Result<> replace(const DesktopWindow& window, const TakenText& taken, std::string_view text,
                     std::stop_token stop);

private:
    struct Place {
        const DesktopWindow& window;
        TextKeys keys;
    };
    struct Copied {
        bool anything = false; // an empty text too
        std::optional<std::string> text{};
    };
    // Through the lines of a page, with the caret.
    struct Walk {
        const Place& place;
        DesktopHistory::Time begun;
        std::size_t breaks = 0;      // since the last line; several may be passed by one key
        Milliseconds to_hear{};      // what is selected, for the page
        bool is_prompt = false;      // it has heard at once before
        bool is_late = false;        // or it hasn't
        bool has_left_words = false; // that a plain text can't take the place of
        const ClipboardContent& users_copy;
    };
    struct Line {
        std::string_view text; // as it is there
        std::size_t keys = 0;  // that select it; 0: it isn't there
    };
    using Stop = const std::stop_token&;
    Result<TakenText> take_whole_field(const Place& place, Stop stop);
    Result<> has_stayed_in_front(const DesktopWindow& window);
    Result<> paste_over(std::string_view wanted, std::string_view text, const Place& place, Stop stop);
    Result<> replace_lines(std::span<const std::string_view> lines, std::span<const std::string_view> mended,
                           bool has_more, const Place& place, Stop stop);
    Result<> replace_words(std::string_view line, std::string_view mended, Walk& walk, Stop stop);
    Result<> put_in(std::string_view wanted, std::string_view text, const Place& place, Stop stop);
    Result<Line> find_next_line(std::string_view line, Walk& walk, Stop stop);
    Result<Line> line_at_caret(std::string_view line, Walk& walk, Stop stop);
    Result<std::size_t> keys_over(std::string_view line, Walk& walk, Stop stop);
    Result<> has_gone_undisturbed(const Walk& walk);
    Result<bool> select_again(std::string_view wanted, const Place& place, Stop stop);
    Result<> leave_out_last_break(std::string& wanted, std::string_view& text, const Place& place, Stop stop);
    Result<bool> select_whole_field(std::string_view wanted, const Place& place, Stop stop);
    Result<bool> select_beside_caret(std::string_view wanted, const Place& place, Stop stop);
    Result<bool> select_from_caret(std::string_view wanted, bool leftwards, const Place& place, Stop stop);
    Result<std::string> copy_all(const Place& place, Stop stop);
    Result<std::string> copy_selection(const Place& place, Stop stop);
    Result<bool> is_marked(std::string_view line, const DesktopWindow& window, Stop stop);
    Result<bool> can_be_extended(std::string_view line, const DesktopWindow& window, Stop stop);
    Result<std::string> copy_from_caret(std::size_t keys, Milliseconds to_hear, Stop stop);
    Result<std::string> copy_selection_via_clipboard(const DesktopWindow& window, Stop stop);
    Result<std::string> mark_clipboard(Stop stop);
    Result<Copied> copy_over(std::string_view marker, Stop stop);
    Result<Copied> wait_for_copy(std::string_view marker, Stop stop);
    Result<> extend_selection(std::string_view arrow, std::size_t steps, Stop stop,
                              const std::vector<std::vector<Key>>& then = {}); // at once

    DesktopWindows& windows_;
    Input& input_;
    Keyboard& keyboard_;
    Clipboard& clipboard_;
    UserActivity& activity_;
};

} // namespace zizo
