#include "agent/tools/desktop/app_control.h"

namespace zizo {

Result<AppControl::Way> AppControl::allow_point(const ToolCallContext& context, Point place) {
    TRY(window_at(context, place));
    return way_to(place);
}

Result<AppControl::Way> AppControl::allow_click(const ToolCallContext& context, Point place) {
    const DesktopWindow window = TRY(window_at(context, place));
    AgentWindow(windows_, context.desktop).set_agent_target_window(window.id, window.title);
    return way_to(place);
}

AppControl::Way AppControl::way_to(Point place) {
    return windows_.describe(windows_.at(place)).ours ? windows_.let_clicks_through() : nullptr;
}

Result<AppControl::Focus> AppControl::allow_keys(const ToolCallContext& context) {
    std::optional<std::string> note;
    DesktopWindow window = TRY(allowed(context, [&]() -> Result<WindowId> {
        if (auto refocused =
                TRY(AgentWindow(windows_, context.desktop).ensure_focus_off_own_window(context.stop)))
            note = std::move(refocused);
        return windows_.foreground();
    }));
    return Focus{std::move(window), std::move(note)};
}

Result<DesktopWindow> AppControl::window_at(const ToolCallContext& context, Point place) {
    return allowed(context, [&]() -> Result<WindowId> {
        const Way way = way_to(place); // not while the user is asked, who answers with a click
        TRY(AgentWindow(windows_, context.desktop).refuse_point_on_own_panel(place));
        return windows_.at(place);
    });
}

// The user answers the question in one of our windows, which then has the focus and may cover the place. So
// the window comes back to the front, and counts only when it is still the one that he was asked about.
Result<DesktopWindow> AppControl::allowed(const ToolCallContext& context,
                                          const std::function<Result<WindowId>()>& find_window) {
    std::optional<WindowId> asked_about;
    while (true) {
        const WindowId id = TRY(find_window());
        DesktopWindow window = windows_.describe(id);
        if (id == asked_about) return window;
        const WindowId in_front = windows_.foreground();
        TRY(confirmations_.ensure_app_control_consent(context, window.program, window.title));
        if (windows_.foreground() != in_front) (void)windows_.activate(id);
        asked_about = id;
    }
}

} // namespace zizo
