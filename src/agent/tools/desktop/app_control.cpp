#include "agent/tools/desktop/app_control.h"

#include <fmt/format.h>

namespace zizo {

Result<AgentWindow::Way> AppControl::allow_point(const ToolCallContext& context, Point place) {
    AgentWindow window = window_of(context);
    const SeenWindow* pictured = window.pictured_at(place);
    TRY(allowed(context, pictured ? pictured->id : 0, [&]() -> Result<WindowId> {
        const auto way =
            TRY(window.way_to_pictured(place)); // not while the user is asked: he answers by a click
        return windows_.at(place);
    }));
    return window.way_to_pictured(place);
}

Result<AgentWindow::Way> AppControl::allow_click(const ToolCallContext& context, Point place) {
    auto way = TRY(allow_point(context, place));
    window_of(context).note_click(place);
    return way;
}

Result<AppControl::Focus> AppControl::allow_keys(const ToolCallContext& context, AgentWindow::Aim aim) {
    std::optional<std::string> note;
    const WindowId meant = context.desktop.target ? context.desktop.target->window : 0;
    DesktopWindow window = TRY(allowed(context, meant, [&]() -> Result<WindowId> {
        if (auto refocused = TRY(window_of(context).come_to_front(context.stop, aim)))
            note = std::move(refocused);
        return windows_.foreground();
    }));
    return Focus{std::move(window), std::move(note)};
}

Result<AppControl::Focus> AppControl::keep_keyboard(const ToolCallContext& context, Focus focus) {
    if (focus.window.id == 0 || windows_.foreground() == focus.window.id) return focus;
    return allow_keys(context);
}

Result<AppControl::Focus> AppControl::allow_further_keys(const ToolCallContext& context) {
    window_of(context).look_around();
    return allow_keys(context);
}

// The user is asked before the window comes to the front, as he may be writing in another one. It counts only
// when it is the one that is then reached.
Result<DesktopWindow> AppControl::allowed(const ToolCallContext& context, WindowId meant,
                                          const std::function<Result<WindowId>()>& reach_window) {
    const auto ask_about = [&](const DesktopWindow& window) -> Result<> {
        // Some programs call their dialogs otherwise than their first window, or have others show them.
        const auto name_of = [](std::uint32_t process) { return fmt::format("process {}", process); };
        for (const std::uint32_t process : {window.process, windows_.describe(window.owner).process})
            if (process != 0 && context.mandate->may_control(name_of(process))) return {};
        TRY(confirmations_.ensure_app_control_consent(context, window.program, window.title));
        context.mandate->let_control(name_of(window.process));
        return {};
    };
    if (const DesktopWindow window = windows_.describe(meant); window.id != 0) TRY(ask_about(window));
    while (true) {
        const WindowId id = TRY(reach_window());
        DesktopWindow window = windows_.describe(id);
        if (id == 0 || id == meant) return window;
        const WindowId in_front = windows_.foreground();
        TRY(ask_about(window));
        // He has answered in one of our windows.
        if (windows_.foreground() != in_front) (void)windows_.activate(id);
        meant = id;
    }
}

} // namespace zizo
