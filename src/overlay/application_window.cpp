#include "overlay/application_window.h"

#include "base/clock.h"

namespace zizo {

void ApplicationWindow::remember_foreground_window() {
    const WindowId front = windows_.foreground();
    if (front == 0 || front == remembered_) return;
    // A click on a panel or a tray icon is only the way to us.
    const DesktopWindow window = windows_.describe(front);
    if (!window.ours && !window.part_of_desktop) remembered_ = front;
}

void ApplicationWindow::keep_remembering(std::stop_token stop) {
    remember_foreground_window();
    windows_.follow_changes([this](WindowId) { remember_foreground_window(); }, std::move(stop));
}

WindowId ApplicationWindow::remembered() {
    const WindowId window = remembered_;
    return window != 0 && windows_.rect(window) ? window : 0;
}

Result<> ApplicationWindow::restore_and_focus_window(WindowId window, std::stop_token stop) {
    // The program needs a moment to put its caret back.
    if (windows_.activate(window) && system_clock().sleep(160ms, stop) && windows_.foreground() == window)
        return {};
    return not_in_front();
}

std::unexpected<Failure> ApplicationWindow::not_in_front() {
    return fail("Couldn't switch back to your app - click into it and try again.");
}

} // namespace zizo
