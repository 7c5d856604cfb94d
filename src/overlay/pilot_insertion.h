#pragma once

#include "base/record.h"
#include "desktop/keyboard.h"
#include "desktop/text_keys.h"
#include "overlay/application_window.h"
#include "platform/screen.h"
#include "platform/user_activity.h"

#include <atomic>

namespace zizo {

// Puts an answer of the Pilot bar into the program that the user was in: pasted, or typed as by hand.
class PilotInsertion {
public:
    PilotInsertion(ApplicationWindow& application, DesktopWindows& windows, Screen& screen,
                   Keyboard& keyboard, UserActivity& activity)
        : application_(application), windows_(windows), screen_(screen), keyboard_(keyboard),
          activity_(activity) {}

    struct Inserted {
        bool completed = false; // else it was cancelled, or the user has touched the keyboard or the mouse

        FIELDS(Inserted, completed)
    };
    // "type" types where the text then arrives as it is; any other mode pastes.
    Result<Inserted> copilot_insert(const std::string& text, const std::string& mode, std::stop_token stop);
    void copilot_insert_cancel() { cancelled_ = true; }

private:
    class Caret;
    Result<Inserted> insert(WindowId target, const std::string& text, bool by_keys,
                            const std::stop_token& stop);
    Result<Inserted> type(WindowId target, std::string_view text, const TextKeys& keys, Caret& caret,
                          const std::stop_token& stop);
    Result<> type_character(WindowId target, char32_t character, const TextKeys& keys,
                            const std::stop_token& stop);

    ApplicationWindow& application_;
    DesktopWindows& windows_;
    Screen& screen_;
    Keyboard& keyboard_;
    UserActivity& activity_;
    std::atomic<bool> busy_ = false, cancelled_ = false;
};

} // namespace zizo
