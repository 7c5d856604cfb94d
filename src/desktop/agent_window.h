#pragma once

#include "base/result.h"
#include "platform/desktop_windows.h"

#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

// The window that the agent works in, and the guard that keeps its hands off our own windows. One for all
// runs.
class AgentWindow {
public:
    explicit AgentWindow(DesktopWindows& windows) : windows_(windows) {}

    void set_agent_target_window(WindowId window, std::string title); // no window: keeps the last one
    void forget(); // a new run begins, and no target is known until it acts somewhere

    // Before keys are sent. When the keyboard is with one of our own windows it goes back to the target; the
    // note says so. Fails with what the model has to do.
    Result<std::optional<std::string>> ensure_focus_off_own_window(std::stop_token stop = {});

    // The same before the controls of the window in front are looked at.
    Result<> ensure_app_in_front(std::stop_token stop = {});

    // Before the mouse acts. Fails, with what the model has to do, where one of our own windows covers the
    // place.
    Result<> refuse_point_on_own_panel(Point place);

private:
    bool focus_is_own();

    DesktopWindows& windows_;
    std::mutex lock_;
    WindowId window_ = 0;
    std::optional<std::string> title_; // none: no target is known
};

} // namespace zizo
