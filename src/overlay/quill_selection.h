#pragma once

#include "overlay/quill_hands.h"

#include <stop_token>
#include <string>
#include <string_view>

namespace zizo {

Result<> can_replace_where_keys_are(TextKeys::Meaning meaning);
std::unexpected<Failure> would_be_lost(); // what else the text holds

// The selection in the program that has the keyboard, reached as its user would: by keys and the clipboard.
// What the user had copied is back when a call returns.
class QuillSelection {
public:
    QuillSelection(DesktopWindows& windows, Input& input, Keyboard& keyboard, Clipboard& clipboard,
                   UserActivity& activity)
        : hands_{windows, input, keyboard, clipboard, activity} {}

    // The selection, else the whole field. Empty when there is neither. The caret stays where it was.
    Result<TakenText> take(const DesktopWindow& window, std::stop_token stop);

    // Exactly what was taken, and nothing when that isn't there any more. Fails as stopped when the user goes
    // on writing there meanwhile, unless his keys wait and can do so to the end.
    Result<> replace(const DesktopWindow& window, const TakenText& taken, std::string_view text,
                     std::stop_token stop, UsersKeys* users_keys = nullptr);

private:
    using Place = QuillHands::Place;
    using Stop = QuillHands::Stop;
    Result<TakenText> take_whole_field(const Place& place, std::optional<UsersCaret> caret, Stop stop);
    Result<UsersCaret> copy_up_to_caret(const Place& place, Stop stop);
    Result<> replace_in(const Place& place, const TakenText& taken, std::string_view text, Stop stop,
                        UsersKeys* users_keys);
    Result<bool> select_again(std::string_view wanted, const Place& place, Stop stop);
    Result<> leave_out_last_break(std::string& wanted, std::string_view& text, const Place& place, Stop stop);
    Result<bool> select_whole_field(std::string_view wanted, const Place& place, Stop stop);
    Result<std::string> copy_all(const Place& place, Stop stop);
    Result<std::string> copy_selection(const Place& place, Stop stop);
    Result<bool> is_marked(std::string_view line, const DesktopWindow& window, Stop stop);
    Result<bool> can_be_extended(std::string_view line, const DesktopWindow& window, Stop stop);
    Result<bool> select_from_caret(std::string_view wanted, bool leftwards, const Place& place, Stop stop);

    QuillHands hands_;
};

} // namespace zizo
