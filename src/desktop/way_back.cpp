#include "desktop/way_back.h"

#include "base/clock.h"

namespace zizo {

namespace {

// One that is open may hold all keys, whatever window is in front.
void close_menus(DesktopWindows& windows, WindowId window, const std::function<void()>& press_escape) {
    constexpr int deepest = 4;
    constexpr Milliseconds time_to_close = 300ms, between_looks = 20ms;
    for (int level = 0; level < deepest && windows.has_open_menu(window); ++level) {
        const auto open = windows.popups_of(window);
        press_escape();
        for (auto waited = 0ms; windows.has_open_menu(window) && windows.popups_of(window) == open;
             waited += between_looks) {
            if (waited >= time_to_close) return; // it takes no Escape, and the next would go to the window
            system_clock().sleep(between_looks);
        }
    }
}

} // namespace

std::function<bool(WindowId)> way_back(DesktopWindows& windows, const DesktopState& run) {
    return [&windows, users = run.users, escape = run.press_escape, caret = run.users_caret,
            keys = run.users_keys, history = run.history, since = run.acted_from](WindowId from) {
        // What the run has asked its program for may open in any moment, and takes the keyboard.
        const auto is_for_run = [&windows, users, history, since, from](WindowId front) {
            return front == from || (front != users && history().user_clicked_in(front) <= since &&
                                     windows.describe(front).process == windows.describe(from).process);
        };
        bool is_back = false;
        const WindowId front = windows.foreground();
        if (from != users && is_for_run(front)) {
            close_menus(windows, front, escape);
            is_back = windows.activate(users).has_value();
        }
        const auto hand_on = [&windows, users, keys, is_back, is_for_run] {
            if (!keys) return;
            if (is_back && is_for_run(windows.foreground())) (void)windows.activate(users);
            keys->hand_on();
        };
        if (is_back && caret.window == users)
            caret.put_back(hand_on);
        else
            hand_on();
        return is_back;
    };
}

} // namespace zizo
