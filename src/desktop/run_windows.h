#pragma once

#include "platform/desktop_windows.h"
#include "platform/user_activity.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

constexpr Milliseconds time_to_open = 3s; // as long as programs take for what they were asked

struct SeenWindow {
    WindowId id = 0;
    Rect place;
    std::string document{};      // what it shows, by its title
    bool turned_by_user = false; // it shows another one by now, of which the run hasn't heard yet
    std::chrono::steady_clock::time_point seen_at{};
};

std::vector<SeenWindow> windows_in_sight(DesktopWindows& windows); // all but ours, the topmost first

// A title without what changes by itself: whether all is saved, and how many messages are new.
std::string document_in_title(std::string_view title);

// The desktop at one moment.
struct DesktopNow {
    DesktopNow(DesktopWindows& all, DesktopHistory past)
        : windows(all), open(all.list()), front(all.describe(all.foreground())), history(std::move(past)) {}

    DesktopWindows& windows;
    std::vector<DesktopWindow> open; // the topmost first
    DesktopWindow front;             // has the keyboard
    DesktopHistory history;

    const DesktopWindow* find(WindowId window) const;
};

// Whose a window is. A value, so that a thread can go on asking with a copy of its own.
//
// A run's own are the window that its task was given for; those that it has focused, opened, clicked in or
// reached by its keys; their dialogs, and the windows that these belong to; those of programs that it has
// started; and what the program of one of these opens right after the run has acted, unless the user has
// pressed anything meanwhile, or does so there. Every other window is taken for the user's. Looking changes
// nothing about this.
struct RunWindows {
    using Time = DesktopHistory::Time;
    using Change = DesktopHistory::Change;

    struct OwnWindow {
        WindowId window = 0;
        std::string title;
        std::uint32_t process = 0; // 0: unknown
        WindowId owner = 0;        // of a dialog
        bool opened = false;       // by the run: what is selected there has been by its program
        bool came_up = false;      // while the run worked, and nothing else tells that it is its own
        Time used{};               // last, by the run's keys or mouse

        bool has_closed(const DesktopNow& now) const; // another program may have got its number since
    };
    std::optional<OwnWindow> target{}; // the one that the run works in
    std::vector<OwnWindow> own{};      // all of them
    std::uint32_t program_left = 0;    // by its process, whose window has closed while the run worked there
    struct Opening {
        Time from{}, until{};
    };
    std::vector<Opening> openings{};   // of programs
    std::vector<SeenWindow> windows{}; // all but ours, the topmost first, when it last acted or looked
    Time acted_from{}, acted_until{};  // its last action; when it began, before its first
    bool others_acted = false;         // since then, another run had mouse and keyboard
    WindowId users = 0;                // that the user worked in when the run took the keyboard

    OwnWindow& work_in(const DesktopWindow& window, const DesktopNow& now);
    void claim(const DesktopNow& now); // what has become its own
    bool is_own(const DesktopWindow& window, const DesktopHistory& history) const;
    bool is_somebody_elses(const DesktopWindow& window,
                           const DesktopHistory& history) const; // no run's, nor ours
    const OwnWindow* own_one(const DesktopWindow& window) const;
    // Its own only since the task was given there or it was looked at: whoever writes in it is the user.
    bool is_untouched(const DesktopWindow& window) const;
    bool is_new(const DesktopWindow& window) const; // since the run last looked
    bool is_of_own_program(const DesktopWindow& window) const;
    bool has_started(const DesktopWindow& window, const DesktopNow& now) const; // its program
    // What opens in a window that the user works in, and not the run, is his also in a program that both use.
    bool is_users_dialog(const DesktopWindow& window, const DesktopNow& now) const;
    WindowId owner_of(const DesktopWindow& window, const DesktopNow& now) const; // 0: it is no dialog

    // Another of his own than the one that the user was in. 0: he has turned to none since the run began to
    // act.
    WindowId user_has_turned_to(const DesktopNow& now) const;
    // What is in front has the keyboard for the run, or nobody has asked for it: not since he wanted it.
    bool has_come_for_run(const DesktopNow& now) const;
    bool has_come_unasked(const DesktopNow& now) const;

private:
    WindowId origin_of(const DesktopWindow& window, const DesktopNow& now) const;
    bool belongs_to_own(const DesktopWindow& window, const DesktopNow& now) const;
    bool came_up_by_itself(const DesktopWindow& window, const DesktopNow& now) const;
    bool has_turned_to_front(const DesktopNow& now) const;
};

} // namespace zizo
