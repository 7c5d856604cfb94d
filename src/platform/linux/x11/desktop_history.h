#pragma once

#include "platform/linux/x11/x_connection.h"
#include "platform/user_activity.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

namespace zizo {

// Keeps the history of the desktop from its first to its last moment. It learns that a key went down, and
// never looks which.
class DesktopHistoryKeeper {
public:
    DesktopHistoryKeeper();
    ~DesktopHistoryKeeper();

    void note_own_press(bool of_key);
    void expect_late_clicks(bool late) { are_clicks_late_ = late; }
    void note_waiting_click();
    void note_late_click() {
        note_press_in(pressed_window(Pressed::button), Pressed::button, std::chrono::steady_clock::now());
    }
    DesktopHistory history();

private:
    enum class Pressed { key, button, wheel };
    void follow();
    void follow_windows();
    void note_press(Pressed what);
    void note_press_in(WindowId window, Pressed what, DesktopHistory::Time at);
    bool was_ours(Pressed what);
    xcb_window_t pressed_window(Pressed what);
    WindowId window_covered_by(WindowId clicked);
    void follow_order();

    XConnection x_, asking_; // the second one is asked, so that no event comes between
    std::mutex lock_;
    DesktopHistory history_;
    WindowId in_front_ = 0;
    struct Order {
        DesktopHistory::Time since{};
        std::vector<std::uint32_t> windows; // the topmost last
    };
    std::deque<Order> orders_;                               // the last few
    std::deque<DesktopHistory::Time> own_keys_, own_clicks_; // that the server hasn't told yet
    std::atomic<bool> are_clicks_late_ = false;
    struct Click {
        WindowId window = 0;
        DesktopHistory::Time at{};
    };
    DesktopHistory::Time click_waits_since_{};
    std::optional<Click> last_click_; // which an open menu gets at once, so that it doesn't wait
    std::thread follower_;
};

} // namespace zizo
