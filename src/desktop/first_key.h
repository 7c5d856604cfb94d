#pragma once

#include "platform/desktop_windows.h"
#include "platform/user_activity.h"

#include <functional>
#include <thread>
#include <vector>

namespace zizo {

// Hears the user's first key in windows that have taken the keyboard from his own: he writes on, and hasn't
// seen yet that it is gone. Where he has clicked he means the window.
class FirstKey {
public:
    // `heard` is called once, in a thread of its own, which ends with this.
    FirstKey(std::function<DesktopHistory()> history, std::vector<WindowId> windows,
             DesktopHistory::Time since, std::function<void(WindowId)> heard);

private:
    std::jthread listener_;
};

} // namespace zizo
