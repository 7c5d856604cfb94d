#pragma once

#include "overlay/users_caret.h"

#include <stop_token>
#include <string>
#include <string_view>

namespace zizo {

Result<> can_replace_where_keys_are(TextKeys::Meaning meaning);
std::unexpected<Failure> would_be_lost(); // what else the text holds

// The selection in the program that has the keyboard, reached as its user would: by keys and the clipboard.
// What the user had copied is back when a call returns, and nothing is selected that he hasn't selected.
class QuillSelection {
public:
    QuillSelection(DesktopWindows& windows, Input& input, Keyboard& keyboard, Clipboard& clipboard,
                   UserActivity& activity)
        : desktop_{windows, input, keyboard, clipboard, activity} {}

    // The selection, else the whole field. Empty when there is neither. The caret stays where it was.
    Result<TakenText> take(const DesktopWindow& window, std::stop_token stop,
                           UsersKeys* users_keys = nullptr);

    // Exactly what was taken, and nothing when that isn't there any more. Fails as stopped when the user goes
    // on writing there meanwhile, unless his keys wait and can do so to the end.
    Result<> replace(const DesktopWindow& window, const TakenText& taken, std::string_view text,
                     std::stop_token stop, UsersKeys* users_keys = nullptr);

private:
    QuillDesktop desktop_;
};

} // namespace zizo
