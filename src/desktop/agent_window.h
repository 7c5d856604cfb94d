#pragma once

#include "base/result.h"
#include "desktop/desktop_state.h"
#include "platform/desktop_windows.h"

#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

// The window that a run works in, and the guard that keeps its hands off our own windows.
class AgentWindow {
public:
    AgentWindow(DesktopWindows& windows, DesktopState& run) : windows_(windows), run_(run) {}

    void set_agent_target_window(WindowId window, std::string title); // no window: keeps the last one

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
    DesktopState& run_;
};

} // namespace zizo
