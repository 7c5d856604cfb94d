#pragma once

#include "agent/safety/confirmations.h"
#include "desktop/agent_window.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace zizo {

// Where the agent's mouse and keyboard may go: never into our own windows, and into a program only when the
// user lets this run control it. Asked before each action; fails with the sentence for the model.
//
// Our windows lie above all others, and the model's pictures leave them out. So a click goes through them to
// what the picture showed there.
class AppControl {
public:
    AppControl(DesktopWindows& windows, Confirmations& confirmations)
        : windows_(windows), confirmations_(confirmations) {}

    using Way = std::shared_ptr<void>; // held until the mouse has acted
    Result<Way> allow_point(const ToolCallContext& context, Point place);
    // The same for a click, after which the agent works in the window there.
    Result<Way> allow_click(const ToolCallContext& context, Point place);

    struct Focus {
        DesktopWindow window;
        std::optional<std::string> note; // for the model: the keyboard had to be brought back first
    };
    Result<Focus> allow_keys(const ToolCallContext& context);

private:
    Result<DesktopWindow> allowed(const ToolCallContext& context,
                                  const std::function<Result<WindowId>()>& find_window);
    Result<DesktopWindow> window_at(const ToolCallContext& context, Point place);
    Way way_to(Point place);

    DesktopWindows& windows_;
    Confirmations& confirmations_;
};

} // namespace zizo
