#pragma once

#include "desktop/keyboard.h"
#include "desktop/screen_context.h"
#include "desktop/shared_desktop.h"

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

namespace zizo {

// The desktop on which the user works beside our runs.
class UsersDesktop : public SharedDesktop {
public:
    struct Parts {
        UserActivity& activity;
        Input& input;
        Keyboard& keyboard;
        KeyboardFocus& focus;
        ScreenContext& screen;
        Workers& workers;
    };
    explicit UsersDesktop(Parts parts, Clock& clock = system_clock()) : parts_(parts), clock_(clock) {}

    // Told by each of our pages: a field in it has the keyboard, and a text that the user has not sent. Until
    // he does, or has left it alone for a minute, he counts as writing.
    void note_unsent_text(std::string_view window, bool waits);
    // He also does while we write for him in his window, until this goes.
    std::shared_ptr<void> write_for_user();

    std::shared_ptr<void> keep_history() override { return parts_.activity.keep_history(); }
    DesktopHistory history() override { return parts_.activity.history(); }
    bool has_user_rested(Milliseconds length) override;
    bool is_user_writing_to_us() override;
    std::shared_ptr<UsersKeys> hold_users_keys() override { return parts_.input.hold_users_keys(); }
    PutBack keep_caret(const DesktopWindow& window) override;
    void press_escape() override { (void)parts_.keyboard.press_key_combo("esc"); }
    std::string page_address(WindowId window) override { return parts_.screen.browser_address(window); }
    PageAddress ask_for_page(WindowId window) override;
    std::string control_at(WindowId window, Point place) override {
        return parts_.screen.control_at(window, place);
    }

private:
    const Parts parts_;
    Clock& clock_;
    std::mutex lock_;
    std::map<std::string, std::chrono::steady_clock::time_point, std::less<>>
        unsent_texts_; // by their windows, with the time of their last change
    std::atomic<int> written_for_user_ = 0;
};

} // namespace zizo
