#pragma once

#include "agent/safety/confirmations.h"
#include "desktop/agent_window.h"

#include <functional>
#include <optional>
#include <string>

namespace zizo {

// Where the agent's mouse and keyboard may go: never into our own windows, and into a program only when the
// user lets this run control it. Asked before each action; fails with the sentence for the model.
class AppControl {
public:
    AppControl(DesktopWindows& windows, Confirmations& confirmations)
        : windows_(windows), confirmations_(confirmations) {}

    // What the last picture shows there.
    Result<AgentWindow::Way> allow_point(const ToolCallContext& context, Point place);
    // The same for a click, after which the agent works in the window there.
    Result<AgentWindow::Way> allow_click(const ToolCallContext& context, Point place);

    struct Focus {
        DesktopWindow window;            // none: the keys go to the desktop itself
        std::optional<std::string> note; // for the model: the keyboard had to be brought back first
    };
    Result<Focus> allow_keys(const ToolCallContext& context, AgentWindow::Aim aim = AgentWindow::Aim::focus);
    // The same after a longer look at what is there: another window may have got the keyboard meanwhile.
    Result<Focus> keep_keyboard(const ToolCallContext& context, Focus focus);
    // After a key, which may have brought another window to the front.
    Result<Focus> allow_further_keys(const ToolCallContext& context);

private:
    AgentWindow window_of(const ToolCallContext& context) const {
        return {windows_, context.desktop, *context.turn};
    }
    Result<DesktopWindow> allowed(const ToolCallContext& context, WindowId meant,
                                  const std::function<Result<WindowId>()>& reach_window);

    DesktopWindows& windows_;
    Confirmations& confirmations_;
};

} // namespace zizo
