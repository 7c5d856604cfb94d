#pragma once

#include "agent/state/input_lease.h"
#include "platform/desktop_windows.h"
#include "platform/own_windows.h"
#include "platform/screen.h"
#include "platform/user_activity.h"

#include <chrono>
#include <optional>
#include <set>
#include <stop_token>
#include <vector>

namespace zizo {

// The main window stays on top, so that one can read it while working in another program. But it steps back
// from a window that it hides when the user turns to that, or when a program opens it there. The small
// windows stay above it, and the Pilot bar's head is not below the working banner: both like the middle of
// the top.
class WindowOrder {
public:
    struct Desktop {
        OwnWindows& own_windows;
        DesktopWindows& windows;
        UserActivity& activity;
        Screen& screen;
    };
    WindowOrder(Desktop desktop, const InputLease& input) : desktop_(desktop), input_(input) {}

    void keep(std::stop_token stop); // until the stop
    // Whether the main window would lie on what the user works in, if it came up now.
    bool would_hide_the_window_in_use() const;

private:
    void look(WindowId clicked);
    void remember(const std::vector<DesktopWindow>& windows, WindowId in_front);
    bool has_only_got_the_keyboard_back(const DesktopWindow& window) const;
    bool has_come_forward(const DesktopWindow& window, WindowId in_front, WindowId clicked) const;
    bool make_way_for(WindowId window, bool main_has_keyboard);
    bool lies_on_small_window(const std::vector<DesktopWindow>& windows, WindowId main) const;
    void keep_bar_clear_of_banner();

    Desktop desktop_;
    const InputLease& input_;
    WindowId in_front_ = 0; // at the last look, as the next one
    std::set<WindowId> open_;
    WindowId used_last_ = 0; // of other programs'
    bool was_main_up_ = false;
    WindowId used_before_main_ = 0;
    std::optional<std::chrono::steady_clock::time_point> main_came_up_; // while somebody looked
};

} // namespace zizo
