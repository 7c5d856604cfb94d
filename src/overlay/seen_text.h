#pragma once

#include "desktop/text_keys.h"
#include "platform/screen.h"

#include <stop_token>
#include <string_view>

namespace zizo {

// Whether a text that is about to be entered is to be seen in its window afterwards. Programs take keys
// without a field for them, and a browser fetches what is pasted also for a page that has none or refuses it.
class SeenText {
public:
    SeenText(Screen& screen, DesktopWindows& windows, WindowId window, const TextKeys& keys,
             std::string_view text, const std::stop_token& stop);

    // Succeeds also where it can't be told. Fails when the program asks first, as some chats do.
    Result<> comes_to_appear(const std::stop_token& stop) const;

private:
    bool is_asked_about() const;

    Screen& screen_;
    DesktopWindows& windows_;
    WindowId window_;
    Result<ScreenPicture> before_;
};

} // namespace zizo
