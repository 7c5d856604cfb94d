#include "desktop/agent_window.h"

#include "base/clock.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

const SeenWindow* find(const std::vector<SeenWindow>& windows, WindowId id) {
    const auto found = std::ranges::find(windows, id, &SeenWindow::id);
    return found == windows.end() ? nullptr : &*found;
}

} // namespace

void AgentWindow::set_agent_target_window(WindowId window, std::string title) {
    if (window == 0) return;
    run_.target = {window, std::move(title), windows_.describe(window).process};
    run_.unclaimed = 0;
}

void AgentWindow::follow() {
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (!front.ours && !front.part_of_desktop) set_agent_target_window(front.id, front.title);
    see_windows();
}

void AgentWindow::look_around() {
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (!run_.target || has_come_by_itself(front)) return follow();
    if (is_new(front)) run_.unclaimed = front.id;
    see_windows();
}

void AgentWindow::see_windows() {
    run_.windows = windows_in_sight();
    run_.looked_at = system_clock().steady_now();
}

std::vector<SeenWindow> AgentWindow::windows_in_sight() {
    std::vector<SeenWindow> seen;
    for (const DesktopWindow& window : windows_.list())
        if (!window.ours && !window.minimized)
            seen.push_back({window.id, windows_.rect(window.id).value_or(Rect{})});
    return seen;
}

bool AgentWindow::is_new(const DesktopWindow& front) const {
    return front.id != 0 && !front.ours && !run_.others_acted && !run_.windows.empty() &&
           !find(run_.windows, front.id);
}

// The run's own doing: what it had started has opened a window, or has closed the one that it worked in.
bool AgentWindow::has_come_by_itself(const DesktopWindow& front) {
    const bool is_of_its_program = front.process == run_.target->process;
    if (is_new(front)) return is_of_its_program || !run_.user_acted;
    return is_of_its_program && front.id != 0 && !front.ours && !run_.others_acted &&
           !is_open(run_.target->window);
}

// Some programs only hide a dialog that is closed.
bool AgentWindow::is_open(WindowId window) {
    return std::ranges::count(windows_.list(), window, &DesktopWindow::id) > 0;
}

// When its window has closed, the run goes on in the next one of that program, whatever is in front.
void AgentWindow::leave_closed_window() {
    if (!run_.target || run_.target->process == 0 || is_open(run_.target->window)) return;
    const auto windows = windows_.list();
    const auto next = std::ranges::find(windows, run_.target->process, &DesktopWindow::process);
    if (next != windows.end()) set_agent_target_window(next->id, next->title);
}

Result<WindowId> AgentWindow::window_to_read() {
    leave_closed_window();
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (run_.target && is_open(run_.target->window) && !has_come_by_itself(front)) return run_.target->window;
    if (front.ours)
        return fail(
            "the foreground window is Zuze Vuvurar itself - focus_window the app you want to inspect first");
    if (front.id == 0) return fail("no foreground window");
    return front.id;
}

Result<std::optional<std::string>> AgentWindow::come_to_front(std::stop_token stop) {
    leave_closed_window();
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (!run_.target && !front.ours) return std::nullopt;
    if (run_.target && front.id == run_.target->window) return std::nullopt;
    if (run_.target && has_come_by_itself(front)) {
        if (!is_open(run_.target->window)) return std::nullopt;
        return fail(
            fmt::format("the window \"{}\" has opened since you last looked and has the keyboard now, "
                        "so nothing was done. Look at it first, then do what it needs.",
                        front.title));
    }
    if (run_.target && front.id != 0 && front.id == run_.unclaimed)
        return fail(
            fmt::format("the window \"{}\" has opened while the user was working, and may be theirs, so "
                        "nothing was done. focus_window the one that you mean, then send this step again.",
                        front.title));
    if (run_.target && windows_.activate(run_.target->window)) {
        if (!system_clock().sleep(250ms, stop)) return fail("Stopped.", FailureKind::stopped);
        if (!windows_.describe(windows_.foreground()).ours) {
            run_.others_acted = false;
            return front.ours
                       ? fmt::format("focus had drifted to Zuze Vuvurar's own window - auto-refocused "
                                     "\"{}\" first",
                                     run_.target->title)
                       : fmt::format("another window had come to the front - auto-refocused \"{}\" first",
                                     run_.target->title);
        }
    }
    if (!front.ours)
        return fail(
            "another window is in front now, and the one that you worked in can't be brought back, so "
            "nothing was done. focus_window the app you need, then send this step again.");
    return fail(
        "keyboard focus is currently on Zuze Vuvurar's OWN window, so the keystrokes would go into the "
        "assistant's UI instead of the target app - nothing was typed. First click on the target app or "
        "focus_window it, then type.");
}

// One of ours may come to the front in this moment, also one that has just opened and can't be made to let
// clicks through yet.
Result<AgentWindow::Way> AgentWindow::way_through_ours(Point place) {
    constexpr Milliseconds longest_wait = 1s, between_looks = 50ms;
    for (Milliseconds waited = 0ms; waited < longest_wait; waited += between_looks) {
        Way way = windows_.let_clicks_through();
        if (!windows_.describe(windows_.at(place)).ours) return way;
        if (!way) break;
        way.reset();
        system_clock().sleep(between_looks);
    }
    return fail("those coordinates land on Zuze Vuvurar's OWN floating panel, which is covering that part of "
                "the target "
                "app - the action was NOT performed. Aim at a point on the target app itself; if the element "
                "you need is "
                "hidden behind the panel, pick the same element elsewhere on screen, scroll it into a "
                "visible spot, or "
                "focus_window the target app and work from a fresh screenshot.");
}

// An open menu is a window of its own, which no list names.
bool AgentWindow::would_get_click(WindowId window, Point place) {
    const WindowId hit = windows_.at(place);
    return hit == window || (windows_.describe(hit).process == windows_.describe(window).process &&
                             std::ranges::count(windows_.list(), hit, &DesktopWindow::id) == 0);
}

Result<AgentWindow::Way> AgentWindow::way_to(Point place, WindowId window) {
    Way way = TRY(way_through_ours(place));
    if (would_get_click(window, place)) return way;
    if (windows_.activate(window) && would_get_click(window, place)) return way;
    return fail(
        fmt::format("\"{}\" lies over that place, so nothing was done. Close it or move it away first.",
                    windows_.describe(windows_.at(place)).title));
}

Result<AgentWindow::Way> AgentWindow::way_to_pictured(Point place) {
    const auto pictured = std::ranges::find_if(
        run_.pictured_windows, [&](const SeenWindow& each) { return each.place.contains(place); });
    if (pictured == run_.pictured_windows.end()) return way_through_ours(place);
    if (windows_.rect(pictured->id) == pictured->place) return way_to(place, pictured->id);
    return fail(
        "the window at that place has moved or closed since your last screenshot, so nothing was done. "
        "Take the place from a fresh screenshot.");
}

} // namespace zizo
