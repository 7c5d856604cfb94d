#include "desktop/way_back.h"

#include "base/clock.h"

#include <algorithm>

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

std::function<bool()> way_back(DesktopWindows& windows, const DesktopState& run) {
    const auto is_there_for_run = [&windows, history = run.history, own = run.own, users = run.users,
                                   since = run.acted_from](const DesktopWindow& front) {
        if (front.id == 0 || front.id == users) return false;
        const DesktopHistory now = history();
        if (now.user_clicked_in(front.id) > std::max(since, now.user_pressed_in(users))) return false;
        const auto known = now.windows.find(front.id);
        const auto opened = known == now.windows.end()
                                ? DesktopHistory::Change{system_clock().steady_now(), now.user_pressed}
                                : known->second.opened;
        if (opened.at > since && opened.user_before <= since) return true;
        // While he writes, only what can't be his.
        const std::uint32_t users_program = windows.describe(users).process;
        return std::ranges::any_of(own, [&](const DesktopState::OwnWindow& each) {
            const bool is_of_program =
                each.process != 0 && each.process == front.process && each.process != users_program;
            return each.window != users &&
                   (each.window == front.id || each.window == front.owner || is_of_program);
        });
    };
    return [&windows, is_there_for_run, users = run.users, escape = run.press_escape, caret = run.users_caret,
            keys = run.users_keys] {
        const DesktopWindow front = windows.describe(windows.foreground());
        bool is_back = false;
        if (is_there_for_run(front)) {
            close_menus(windows, front.id, escape);
            is_back = windows.activate(users).has_value();
        }
        const auto hand_on = [&windows, is_there_for_run, users, keys, is_back] {
            // What the run has asked its program for may have opened in this moment.
            if (is_back && is_there_for_run(windows.describe(windows.foreground())))
                (void)windows.activate(users);
            if (keys) keys->hand_on();
        };
        if (is_back && caret.window == users)
            caret.put_back(hand_on);
        else
            hand_on();
        return is_back;
    };
}

} // namespace zizo
