#pragma once

#include "platform/user_activity.h"

namespace zizo {

// Who last used mouse and keyboard, and when, as a test says.
class PretendedUser : public UserActivity {
public:
    std::optional<Milliseconds> idle = 1h; // none: the last input was our own

    bool holds_button = false;
    DesktopHistory past;

    std::optional<Milliseconds> since_user_input() override { return idle; }
    bool is_button_held() override { return holds_button; }
    DesktopHistory history() override { return past; }
    void note_own_input() override {}
    Milliseconds since_own_input() const override { return Milliseconds::max(); }
    void note_own_escape() override {}
    bool take_own_escape() override { return false; }
};

} // namespace zizo
