#pragma once

#include "desktop/desktop_state.h"
#include "platform/desktop_windows.h"

#include <atomic>
#include <thread>

namespace zizo {

// What the run's last action has opened to choose from. Where it closes for the user, the next key or click
// would go to the window below.
class OpenMenu {
public:
    OpenMenu(DesktopWindows& windows, const DesktopState& run);

    bool was_open() const { return was_open_; }
    void is_closed_for_user() { is_lost_ = true; }
    bool is_lost() const; // also by his click beside it

private:
    DesktopWindows& windows_;
    const WindowId window_;
    std::atomic<bool> was_open_ = false; // until it is known why it has closed
    std::atomic<bool> is_lost_ = false;
    std::jthread listener_;
};

} // namespace zizo
