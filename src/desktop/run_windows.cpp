#include "desktop/run_windows.h"

#include "base/clock.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds time_to_start = 2s;

// Where nobody keeps the history: just now, if it is new.
RunWindows::Change opening_of(const RunWindows& run, const DesktopWindow& window,
                              const DesktopHistory& history) {
    if (const auto known = history.windows.find(window.id); known != history.windows.end())
        return known->second.opened;
    return run.is_new(window) ? RunWindows::Change{system_clock().steady_now(), history.user_pressed}
                              : RunWindows::Change();
}

} // namespace

std::vector<SeenWindow> windows_in_sight(DesktopWindows& windows) {
    const auto now = system_clock().steady_now();
    std::vector<SeenWindow> seen;
    for (const DesktopWindow& window : windows.list())
        if (!window.ours && !window.minimized)
            seen.push_back({window.id, window.elsewhere ? Rect{} : windows.rect(window.id).value_or(Rect{}),
                            document_in_title(window.title), false, now});
    return seen;
}

std::string document_in_title(std::string_view title) {
    static const RegularExpression changing(R"([*•●]|[(\[]\d+\+?[)\]])"), blanks(R"(\s+)");
    return std::string(trim(blanks.replace_all(changing.replace_all(title, " "), " ")));
}

const DesktopWindow* DesktopNow::find(WindowId window) const {
    const auto found = std::ranges::find(open, window, &DesktopWindow::id);
    return found == open.end() ? nullptr : &*found;
}

bool RunWindows::OwnWindow::has_closed(const DesktopNow& now) const {
    const DesktopWindow* const open = now.find(window);
    return !open || (process != 0 && open->process != process);
}

const RunWindows::OwnWindow* RunWindows::own_one(const DesktopWindow& window) const {
    const auto found = std::ranges::find_if(own, [&](const OwnWindow& each) {
        return each.window == window.id && each.process == window.process;
    });
    return found == own.end() ? nullptr : &*found;
}

// One that it has left untouched is the user's again when he works there.
bool RunWindows::is_own(const DesktopWindow& window, const DesktopHistory& history) const {
    const OwnWindow* const known = own_one(window);
    if (!known) return false;
    const bool is_meant = target && target->window == window.id,
               is_certain = known->came_up ? known->used != Time() : is_meant || !is_untouched(window);
    return is_certain || history.user_pressed_in(window.id) == Time();
}

bool RunWindows::is_somebody_elses(const DesktopWindow& window, const DesktopHistory& history) const {
    return window.id != 0 && !window.ours && !window.part_of_desktop && !is_own(window, history);
}

bool RunWindows::is_untouched(const DesktopWindow& window) const {
    const OwnWindow* const known = own_one(window);
    return known && known->used == Time() && !known->opened;
}

bool RunWindows::is_new(const DesktopWindow& window) const {
    return window.id != 0 && !windows.empty() && std::ranges::count(windows, window.id, &SeenWindow::id) == 0;
}

// Many a program asks something in a window of its own before it shows the next one.
bool RunWindows::is_of_own_program(const DesktopWindow& window) const {
    return window.process != 0 && (window.process == program_left ||
                                   std::ranges::count(own, window.process, &OwnWindow::process) > 0);
}

bool RunWindows::is_users_dialog(const DesktopWindow& window, const DesktopNow& now) const {
    const DesktopWindow* const owner = now.find(window.owner);
    return owner && is_somebody_elses(*owner, now.history) &&
           now.history.user_pressed_in(owner->id) != Time();
}

RunWindows::OwnWindow& RunWindows::work_in(const DesktopWindow& window, const DesktopNow& now) {
    target = {window.id, window.title, window.process, origin_of(window, now)};
    const OwnWindow* known = own_one(window);
    if (!known) known = &own.emplace_back(*target);
    return own[std::size_t(known - own.data())];
}

void RunWindows::claim(const DesktopNow& now) {
    if (target && target->has_closed(now)) program_left = target->process;
    // Some programs only hide a window that is closed, and show it again for somebody else.
    std::erase_if(own, [&](const OwnWindow& each) { return each.has_closed(now); });
    for (bool found_more = true; found_more;) {
        found_more = false;
        for (const DesktopWindow& window : now.open) {
            if (own_one(window) || !is_somebody_elses(window, now.history)) continue;
            const bool is_certain = belongs_to_own(window, now) || has_started(window, now);
            if (!is_certain && !came_up_by_itself(window, now)) continue;
            own.push_back({.window = window.id,
                           .title = window.title,
                           .process = window.process,
                           .owner = origin_of(window, now),
                           .opened = opening_of(*this, window, now.history).at > acted_from,
                           .came_up = !is_certain});
            found_more = true;
        }
    }
}

// As a dialog, or as what a dialog belongs to.
bool RunWindows::belongs_to_own(const DesktopWindow& window, const DesktopNow& now) const {
    // In the one that it was given the user may go on, and opens dialogs of his own there.
    const auto is_own_one = [&](const DesktopWindow& other) {
        return other.id != window.id && is_own(other, now.history) &&
               (!is_untouched(other) || now.history.user_pressed_in(other.id) == Time());
    };
    const WindowId owner = owner_of(window, now);
    return std::ranges::any_of(now.open, [&](const DesktopWindow& other) {
        return is_own_one(other) && (other.id == owner || other.owner == window.id);
    });
}

// While the run worked in its program.
bool RunWindows::came_up_by_itself(const DesktopWindow& window, const DesktopNow& now) const {
    const Change opened = opening_of(*this, window, now.history);
    return is_of_own_program(window) && !others_acted && !is_users_dialog(window, now) &&
           opened.at > acted_from && opened.at - time_to_open <= acted_until &&
           opened.user_before <= acted_from;
}

// However late its window comes. A program that the desktop starts for us carries no mark of ours.
bool RunWindows::has_started(const DesktopWindow& window, const DesktopNow& now) const {
    if (openings.empty()) return false;
    const ProgramStart start = now.windows.start_of(window.process);
    const Change opened = opening_of(*this, window, now.history);
    return std::ranges::any_of(openings, [&](const Opening& opening) {
        if (start.at < opening.from) return false;
        if (start.by_us) return start.at <= opening.until;
        return start.at <= opening.until + time_to_start && opened.user_before <= opening.from;
    });
}

// Many a dialog names no window but its whole program. It belongs to the one used last there, or to the only
// one.
WindowId RunWindows::owner_of(const DesktopWindow& window, const DesktopNow& now) const {
    if (const OwnWindow* const known = own_one(window)) return known->owner;
    if (window.owner == 0 || now.find(window.owner)) return window.owner;
    auto others = now.open;
    std::erase_if(others, [&](const DesktopWindow& other) {
        return other.id == window.id || other.process != window.process;
    });
    if (others.size() == 1) return others.front().id;
    WindowId last = 0;
    Time last_used{};
    for (const DesktopWindow& other : others) {
        const OwnWindow* const known = own_one(other);
        const Time used = std::max(now.history.user_pressed_in(other.id), known ? known->used : Time());
        if (used <= last_used) continue;
        last = other.id;
        last_used = used;
    }
    return last;
}

// Some programs don't tell whose dialog a window is. One of the run's has come of the one that it worked in.
WindowId RunWindows::origin_of(const DesktopWindow& window, const DesktopNow& now) const {
    const WindowId told = owner_of(window, now);
    const bool has_come_of_last =
        target && window.process != 0 && window.process == target->process && is_new(window);
    return told == 0 && has_come_of_last ? target->window : told;
}

WindowId RunWindows::user_has_turned_to(const DesktopNow& now) const {
    WindowId last = 0;
    Time at = std::max(acted_from, now.history.user_pressed_in(users));
    for (const DesktopWindow& window : now.open) {
        const Time pressed = now.history.user_pressed_in(window.id);
        if (pressed <= at || window.part_of_desktop || is_own(window, now.history)) continue;
        last = window.id;
        at = pressed;
    }
    return last;
}

// By a click; since then he has been nowhere else.
bool RunWindows::has_turned_to_front(const DesktopNow& now) const {
    const Time was_there =
        std::max(now.history.of(users).came_forward.at, now.history.user_pressed_in(users));
    return now.front.id == 0 || now.front.id == users ||
           now.history.user_clicked_in(now.front.id) > was_there;
}

bool RunWindows::has_come_unasked(const DesktopNow& now) const {
    const Change opened = opening_of(*this, now.front, now.history);
    return !has_turned_to_front(now) && opened.at > acted_from && opened.user_before <= acted_from;
}

// While he writes, only what can't be his.
bool RunWindows::has_come_for_run(const DesktopNow& now) const {
    if (has_turned_to_front(now)) return false;
    const DesktopWindow* const his = now.find(users);
    const DesktopWindow* const owner = now.find(now.front.owner);
    const bool is_of_his_program = his && his->process == now.front.process;
    return is_own(now.front, now.history) || (owner && own_one(*owner)) ||
           (is_of_own_program(now.front) && !is_of_his_program);
}

} // namespace zizo
