#include "desktop/agent_window.h"

#include "base/clock.h"

#include <fmt/format.h>

namespace zizo {

void AgentWindow::set_agent_target_window(WindowId window, std::string title) {
    if (window != 0) run_.target = {window, std::move(title)};
}

Result<std::optional<std::string>> AgentWindow::ensure_focus_off_own_window(std::stop_token stop) {
    if (!focus_is_own()) return std::nullopt;
    if (run_.target && windows_.activate(run_.target->window)) {
        if (!system_clock().sleep(250ms, stop)) return fail("Stopped.", FailureKind::stopped);
        if (!focus_is_own())
            return fmt::format("focus had drifted to Zuze Vuvurar's own window - auto-refocused \"{}\" first",
                               run_.target->title);
    }
    return fail(
        "keyboard focus is currently on Zuze Vuvurar's OWN window, so the keystrokes would go into the "
        "assistant's UI instead of the target app - nothing was typed. First click on the target app or "
        "focus_window it, verify focus from the attached screenshot, then type.");
}

Result<> AgentWindow::ensure_app_in_front(std::stop_token stop) {
    if (ensure_focus_off_own_window(std::move(stop))) return {};
    return fail(
        "the foreground window is Zuze Vuvurar itself - focus_window the app you want to inspect first");
}

Result<> AgentWindow::refuse_point_on_own_panel(Point place) {
    if (!windows_.describe(windows_.at(place)).ours) return {};
    return fail("those coordinates land on Zuze Vuvurar's OWN floating panel, which is covering that part of "
                "the target "
                "app - the action was NOT performed. Aim at a point on the target app itself; if the element "
                "you need is "
                "hidden behind the panel, pick the same element elsewhere on screen, scroll it into a "
                "visible spot, or "
                "focus_window the target app and work from a fresh screenshot.");
}

bool AgentWindow::focus_is_own() { return windows_.describe(windows_.foreground()).ours; }

} // namespace zizo
