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

    void is_closed_for_user() { is_lost_ = true; }
    bool is_lost() const { return is_lost_; }

private:
    std::atomic<bool> is_lost_ = false;
    std::jthread listener_; // to his clicks beside it
};

} // namespace zizo
