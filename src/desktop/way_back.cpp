/*
 * Finds the window that the user works in, takes the keyboard back from the run's window if that
 * has it, and hands on the keys held meanwhile. `way_back` only builds the function; each call of
 * that reads the history and the front window anew. It deals with a lone click first; otherwise it
 * closes menus, activates his window, puts the caret back and hands the keys on, in this order.
 * The windows are held by reference and have to outlive it.
 */
#include "desktop/way_back.h"

#include "base/clock.h"
#include "desktop/open_menu.h"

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
        // One Escape may close just a submenu: the popups then differ while a menu is still open,
        // and the next level sends its own Escape. Each level waits up to 300 ms, in steps of 20.
        for (auto waited = 0ms; windows.has_open_menu(window) && windows.popups_of(window) == open;
             waited += between_looks) {
            if (waited >= time_to_close) return; // it takes no Escape, and the next would go to the window
            system_clock().sleep(between_looks);
        }
    }
}

// By a click that waits. None: what lies at that place now. What has come up a moment ago may lie over the
// one that he saw there.
WindowId window_meant_by_click(WindowId front, const std::function<DesktopHistory()>& history) {
    constexpr Milliseconds time_to_notice = 1s, time_to_hear = 100ms, between_looks = 10ms;
    for (auto waited = 0ms; waited < time_to_hear; waited += between_looks) {
        const DesktopHistory now = history();
        const auto known = now.windows.find(front);
        const auto came_up =
            known == now.windows.end() ? DesktopHistory::Time() : known->second.came_forward.at;
        // A front window that came up 1.2 s ago ends the search at once, and so does one that the
        // history doesn't know, as its time is the clock's zero. For one that came up 300 ms ago
        // the history gets up to ten looks, 10 ms apart, to show a later click.
        if (came_up < system_clock().steady_now() - time_to_notice) return 0;
        for (const auto& [id, past] : now.windows)
            if (past.clicked_in > came_up) return id;
        system_clock().sleep(between_looks);
    }
    return 0;
}

} // namespace

WindowId window_turned_to(DesktopWindows& windows, const DesktopHistory& history, WindowId users,
                          DesktopHistory::Time since,
                          const std::function<bool(const DesktopWindow&)>& is_runs) {
    WindowId last = 0;
    auto at = std::max(since, history.user_pressed_in(users));
    for (const auto& [id, past] : history.windows) {
        const auto pressed = history.user_pressed_in(id);
        if (pressed <= at) continue;
        const DesktopWindow window = windows.describe(id);
        if (window.id == 0 || window.part_of_desktop || is_runs(window)) continue;
        last = id;
        // Raising the bar leaves the latest press: from a start of 10, presses at 15, 14 and 18
        // let the first and the third pass, and the third is returned. Skipped windows don't raise
        // it.
        at = pressed;
    }
    return last;
}

std::function<bool()> way_back(DesktopWindows& windows, const DesktopState& run) {
    // Where the run had a menu open, his click has only closed that.
    const auto find_users = [&windows, history = run.history, own = run.own, users = run.users,
                             meant = run.target ? run.target->window : 0, since = run.acted_from] {
        const WindowId turned_to =
            window_turned_to(windows, history(), users, since, [&](const DesktopWindow& window) {
                return std::ranges::any_of(own, [&](const DesktopState::OwnWindow& each) {
                    const bool is_used = each.used != DesktopHistory::Time() || each.opened;
                    return each.window == window.id && (is_used || window.id == meant);
                });
            });
        return turned_to != 0 ? turned_to : users;
    };
    const auto is_there_for_run = [&windows, history = run.history, own = run.own,
                                   since = run.acted_from](const DesktopWindow& front, WindowId users) {
        if (front.id == 0 || front.id == users) return false;
        const DesktopHistory now = history();
        if (now.user_clicked_in(front.id) > std::max(since, now.user_pressed_in(users))) return false;
        const auto known = now.windows.find(front.id);
        const auto opened = known == now.windows.end()
                                ? DesktopHistory::Change{system_clock().steady_now(), now.user_pressed}
                                : known->second.opened;
        // It is the run's doing if he pressed nothing between `since` and the opening: with
        // `since` at 10, a window opened at 12 after his last press at 9 is the run's, while a
        // press at 11 leaves it to the check below.
        if (opened.at > since && opened.user_before <= since) return true;
        // While he writes, only what can't be his.
        const std::uint32_t users_program = windows.describe(users).process;
        return std::ranges::any_of(own, [&](const DesktopState::OwnWindow& each) {
            // The same process counts only if his own window belongs to another, since one process
            // may show windows of both.
            const bool is_of_program =
                each.process != 0 && each.process == front.process && each.process != users_program;
            return each.window != users &&
                   (each.window == front.id || each.window == front.owner || is_of_program);
        });
    };
    return [&windows, find_users, is_there_for_run, history = run.history, escape = run.press_escape,
            caret = run.users_caret, keys = run.users_keys, menu = run.menu] {
        const DesktopWindow front = windows.describe(windows.foreground());
        if (keys && keys->is_only_a_click()) {
            if (const WindowId meant = window_meant_by_click(front.id, history);
                meant != 0 && meant != front.id)
                (void)windows.activate(meant);
            keys->hand_on();
            return false;
        }
        const WindowId users = find_users();
        bool is_back = false;
        if (is_there_for_run(front, users)) {
            // Told before the Escape, because afterwards there may be no open menu to tell of.
            if (menu && windows.has_open_menu(front.id)) menu->is_closed_for_user();
            close_menus(windows, front.id, escape);
            is_back = windows.activate(users).has_value();
        }
        const auto hand_on = [&windows, is_there_for_run, users, keys, is_back] {
            // What the run has asked its program for may have opened in this moment.
            if (is_back && is_there_for_run(windows.describe(windows.foreground()), users))
                (void)windows.activate(users);
            if (keys) keys->hand_on();
        };
        // With a caret to restore, the keys wait as its continuation; handed on sooner, they would
        // land where the caret stood before.
        if (is_back && caret.window == users)
            caret.put_back(hand_on);
        else
            hand_on();
        return is_back;
    };
}

} // namespace zizo
