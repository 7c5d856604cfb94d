#include "agent/tools/desktop/app_control.h"

namespace zizo {

Result<AgentWindow::Way> AppControl::allow_point(const ToolCallContext& context, Point place) {
    AgentWindow window(windows_, context.desktop);
    TRY(allowed(context, [&]() -> Result<WindowId> {
        const auto way =
            TRY(window.way_to_pictured(place)); // not while the user is asked: he answers by a click
        return windows_.at(place);
    }));
    return window.way_to_pictured(place);
}

Result<AgentWindow::Way> AppControl::allow_click(const ToolCallContext& context, Point place) {
    auto way = TRY(allow_point(context, place));
    AgentWindow(windows_, context.desktop).has_clicked(place);
    return way;
}

Result<AppControl::Focus> AppControl::allow_keys(const ToolCallContext& context, AgentWindow::Aim aim) {
    std::optional<std::string> note;
    DesktopWindow window = TRY(allowed(context, [&]() -> Result<WindowId> {
        if (auto refocused = TRY(AgentWindow(windows_, context.desktop).come_to_front(context.stop, aim)))
            note = std::move(refocused);
        return windows_.foreground();
    }));
    return Focus{std::move(window), std::move(note)};
}

Result<> AppControl::allow_further_keys(const ToolCallContext& context) {
    AgentWindow(windows_, context.desktop).look_around();
    TRY(allow_keys(context));
    return {};
}

// The user answers the question in one of our windows, which then has the focus and may cover the place. So
// the window comes back to the front, and counts only when it is still the one that he was asked about.
Result<DesktopWindow> AppControl::allowed(const ToolCallContext& context,
                                          const std::function<Result<WindowId>()>& find_window) {
    std::optional<WindowId> asked_about;
    while (true) {
        const WindowId id = TRY(find_window());
        DesktopWindow window = windows_.describe(id);
        if (id == 0 || id == asked_about) return window;
        const WindowId in_front = windows_.foreground();
        TRY(context.desktop.without_input([&] {
            return confirmations_.ensure_app_control_consent(context, window.program, window.title);
        }));
        if (windows_.foreground() != in_front) (void)windows_.activate(id);
        asked_about = id;
    }
}

} // namespace zizo
