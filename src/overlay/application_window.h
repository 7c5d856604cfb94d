#pragma once

#include "base/result.h"
#include "platform/desktop_windows.h"

#include <atomic>
#include <stop_token>

namespace zizo {

// The window of another program in which the user worked last: where a text goes although he has clicked into
// one of our windows since. From any thread.
class ApplicationWindow {
public:
    explicit ApplicationWindow(DesktopWindows& windows) : windows_(windows) {}

    void remember_foreground_window();
    void keep_remembering(std::stop_token stop); // at each change, until the stop

    WindowId remembered(); // 0: there was none, or it has closed
    void remember(WindowId window) { remembered_ = window; }
    void forget() { remembered_ = 0; }
    // Fails when it hasn't the keyboard a moment later.
    Result<> restore_and_focus_window(WindowId window, std::stop_token stop);
    static std::unexpected<Failure> not_in_front();

private:
    DesktopWindows& windows_;
    std::atomic<WindowId> remembered_ = 0;
};

} // namespace zizo
