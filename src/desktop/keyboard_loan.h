#pragma once

#include "desktop/run_windows.h"
#include "desktop/shared_desktop.h"

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace zizo {

// The keyboard, from when a run takes it from the user until he has it again: in the window that he was in,
// at his caret there, and with what he has typed meanwhile. From any thread.
class KeyboardLoan {
public:
    KeyboardLoan(DesktopWindows& windows, SharedDesktop& desktop);

    // From him who was in `run.users`, none: from nobody. What he types waits, if these are given.
    void take(const RunWindows& run, std::shared_ptr<UsersKeys> keys);
    void keep_caret(WindowId window, SharedDesktop::PutBack put_back); // where he writes there

    // One of these at a time. Each returns when what it replaces is over.
    // Also until those that he has got are there, unless they wait until the run has chosen from its menu.
    void leave_keys_waiting();
    void break_off_at_first_key(std::function<void()> break_off); // when that has waited for long
    // Gives the keyboard back at his first key. A menu that the run has opened keeps that waiting until the
    // next action of the same reply has chosen there.
    enum class Until { next_action, next_reply };
    void end_at_first_key(const RunWindows& run, Until until);
    // Now. False: he has it where he wants it. Who is writing gets it back also from what the run's program
    // opens a moment later.
    bool end(const RunWindows& run, bool is_writing);
    void end_for_another_run();

    bool is_out();              // he hasn't got it back yet
    Milliseconds have_waited(); // his keys
    bool is_choosing();         // the run, from a menu that it has open
    std::shared_ptr<UsersKeys> keys();

private:
    enum class State { idle, acts, rests, over };
    void enter(State state);
    void listen(const std::stop_token& stop);
    void look_at_keys();
    void look_for_late_window();
    bool has_menu_open();
    bool give_back();
    WindowId used_before(const DesktopNow& now);
    void close_menus(WindowId window);
    WindowId meant_by_click(WindowId front);
    DesktopNow now() { return {windows_, desktop_.history()}; }

    DesktopWindows& windows_;
    SharedDesktop& desktop_;

    std::mutex lock_;
    std::condition_variable_any changed_;
    State state_ = State::idle;
    bool is_out_ = false;
    Until until_ = Until::next_action;
    DesktopHistory::Time since_{}; // in this state
    RunWindows run_{};
    std::vector<WindowId> users_order_{}; // of windows, the last used first
    WindowId caret_in_ = 0;
    SharedDesktop::PutBack put_caret_back_{};
    std::shared_ptr<UsersKeys> keys_{};
    std::weak_ptr<UsersKeys> on_their_way_{}; // to him
    std::function<void()> break_off_{};
    std::jthread listener_;
};

} // namespace zizo
