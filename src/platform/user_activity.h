#pragma once

#include "base/clock.h"
#include "platform/desktop_windows.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <memory>
#include <optional>

namespace zizo {

// What the user and the programs have done on the desktop since somebody began to keep it. A time at the
// beginning of the clock means: not since then.
struct DesktopHistory {
    using Time = std::chrono::steady_clock::time_point;
    struct Change {
        Time at{};
        Time user_before{}; // when he had last pressed something then
    };
    struct Window {
        Change opened{}, came_forward{};
        Time typed_in{}, clicked_in{}; // by the user, who clicks with the wheel too
        Time works_since{};            // without a long pause until the last of these
        Time touched{};                // the last of these that was no turn of the wheel
    };
    static constexpr Milliseconds long_pause = 3s; // after which he has stopped writing
    static constexpr Milliseconds time_to_notice =
        1s; // what has come up: a click was meant for what lay there
    static constexpr Milliseconds work_lasts =
        1min;                             // after his last key or click somewhere he is still at it
    std::map<WindowId, Window> windows{}; // that are open
    Time user_pressed{};                  // a key or a mouse button, anywhere

    Window of(WindowId window) const { // nothing has happened in one that isn't known
        const auto known = windows.find(window);
        return known == windows.end() ? Window() : known->second;
    }
    Time user_typed_in(WindowId window) const { return of(window).typed_in; }
    Time user_clicked_in(WindowId window) const { return of(window).clicked_in; }
    Time user_pressed_in(WindowId window) const {
        return std::max(of(window).typed_in, of(window).clicked_in);
    }
};

// When the user last moved the mouse or pressed a key. The desktop counts our own synthetic input like a
// person's, so whoever sends such input says so here, after each event. From any thread.
class UserActivity {
public:
    virtual ~UserActivity() = default;

    // None: the last input was our own, or came within 250 ms after it. Milliseconds::max(): the desktop
    // cannot tell.
    virtual std::optional<Milliseconds> since_user_input() = 0;
    virtual bool is_button_held() { return false; } // of the mouse, by whomever

    // Kept as long as somebody holds it; costs nothing before. Under Wayland it stays empty.
    virtual std::shared_ptr<void> keep_history() { return nullptr; }
    virtual DesktopHistory history() { return {}; }

    virtual void note_own_press(bool /*of_key*/) {} // or of a button, before it is sent
    // The user's next click waits, so it tells only afterwards where it goes.
    virtual void expect_late_clicks(bool) {}
    virtual void note_waiting_click() {} // it has come
    virtual void note_late_click() {}    // it has gone on
    virtual void note_own_input() = 0;
    virtual Milliseconds since_own_input() const = 0; // Milliseconds::max() before the first

    // Escape stops the agent when the user presses it, and belongs to a program when we do. Said before each
    // of ours; whoever gets one asks whose it is, once.
    virtual void note_own_escape() = 0;
    virtual bool take_own_escape() = 0;
};

std::unique_ptr<UserActivity> desktop_user_activity();

} // namespace zizo
