#include "desktop/keyboard_loan.h"

#include "base/comes_to_be.h"
#include "desktop/close_popups.h"

#include <algorithm>
#include <utility>

namespace zizo {

namespace {

constexpr Milliseconds between_looks = 10ms, time_to_open_menu = 300ms, time_to_turn = 200ms;

DesktopHistory::Time now_on_clock() { return system_clock().steady_now(); }

} // namespace

KeyboardLoan::KeyboardLoan(DesktopWindows& windows, SharedDesktop& desktop)
    : windows_(windows), desktop_(desktop), listener_([this](const std::stop_token& stop) { listen(stop); }) {
}

// ---- What the run does

void KeyboardLoan::leave_keys_waiting() {
    constexpr Milliseconds longest_way = 1s;
    std::unique_lock held(lock_);
    state_ = State::idle;
    const auto are_on_their_way = [&] {
        return !on_their_way_.expired() || (keys_ && keys_->have_waited() > 0ms && !has_menu_open());
    };
    const auto end = now_on_clock() + longest_way;
    while (are_on_their_way() && now_on_clock() < end)
        changed_.wait_for(held, between_looks);
}

void KeyboardLoan::take(const RunWindows& run, std::shared_ptr<UsersKeys> keys) {
    const std::lock_guard held(lock_);
    run_ = run;
    keys_ = std::move(keys);
    is_out_ = true;
    for (const DesktopWindow& window : windows_.list())
        if (!window.ours && std::ranges::count(users_order_, window.id) == 0)
            users_order_.push_back(window.id);
}

void KeyboardLoan::keep_caret(WindowId window, SharedDesktop::PutBack put_back) {
    const std::lock_guard held(lock_);
    caret_in_ = window;
    put_caret_back_ = std::move(put_back);
}

void KeyboardLoan::break_off_at_first_key(std::function<void()> break_off) {
    const std::lock_guard held(lock_);
    break_off_ = std::move(break_off);
    enter(State::acts);
}

void KeyboardLoan::end_at_first_key(const RunWindows& run, Until until) {
    const std::lock_guard held(lock_);
    run_ = run;
    until_ = until;
    enter(State::rests);
}

bool KeyboardLoan::end(const RunWindows& run, bool is_writing) {
    const std::lock_guard held(lock_);
    run_ = run;
    const bool held_keys = keys_ != nullptr, is_back = give_back();
    enter(held_keys && is_writing ? State::over : State::idle);
    return is_back;
}

void KeyboardLoan::end_for_another_run() {
    const std::lock_guard held(lock_);
    (void)give_back();
    state_ = State::idle;
}

bool KeyboardLoan::is_out() {
    const std::lock_guard held(lock_);
    return is_out_;
}

Milliseconds KeyboardLoan::have_waited() {
    const std::lock_guard held(lock_);
    return keys_ ? keys_->have_waited() : 0ms;
}

bool KeyboardLoan::is_choosing() {
    const std::lock_guard held(lock_);
    return has_menu_open();
}

std::shared_ptr<UsersKeys> KeyboardLoan::keys() {
    const std::lock_guard held(lock_);
    return keys_;
}

// ---- What its thread looks for

void KeyboardLoan::enter(State state) {
    state_ = state;
    since_ = now_on_clock();
    changed_.notify_all();
}

void KeyboardLoan::listen(const std::stop_token& stop) {
    std::unique_lock held(lock_);
    while (changed_.wait(held, stop, [&] { return state_ != State::idle; }) && !stop.stop_requested()) {
        if (state_ == State::over)
            look_for_late_window();
        else if (keys_)
            look_at_keys();
        changed_.wait_for(held, stop, between_looks, [] { return false; });
    }
}

void KeyboardLoan::look_at_keys() {
    const Milliseconds waited = keys_->have_waited();
    if (waited == 0ms) return;
    const auto may_be_choosing = [&] {
        return until_ == Until::next_action &&
               (now_on_clock() < since_ + time_to_open_menu || has_menu_open());
    };
    const bool acts = state_ == State::acts;
    if (waited <= keys_may_wait && (acts || may_be_choosing())) return;
    state_ = State::idle;
    if (!acts)
        (void)give_back();
    else if (windows_.foreground() == run_.users)
        keys_->hand_on();
    else
        break_off_();
}

bool KeyboardLoan::has_menu_open() {
    const WindowId front = windows_.foreground();
    return windows_.has_open_menu(front) && run_.is_own(windows_.describe(front), desktop_.history());
}

// That would take the keyboard from him. What another program asks him keeps it until he writes on.
void KeyboardLoan::look_for_late_window() {
    if (now_on_clock() > since_ + time_to_open) return void(state_ = State::idle);
    const DesktopNow now = this->now();
    const bool is_known = now.history.windows.contains(now.front.id); // or it has only just opened
    if (!is_known || now.front.id == run_.users) return;
    if (run_.has_come_for_run(now)) return void(give_back());
    state_ = State::idle;
}

// ---- Back to him

bool KeyboardLoan::give_back() {
    is_out_ = false;
    const DesktopNow now = this->now();
    const auto keys = std::exchange(keys_, nullptr);
    on_their_way_ = keys;
    if (keys && keys->is_only_a_click()) {
        const WindowId meant = meant_by_click(now.front.id);
        if (meant != 0 && meant != now.front.id) (void)windows_.activate(meant);
        // What he types next is meant for the window that he has clicked in, and waits until that has turned
        // up.
        keys->hand_on_click();
        comes_to_be([&] { return windows_.foreground() != now.front.id; }, time_to_turn, between_looks);
        keys->hand_on();
        return false;
    }
    if (const WindowId turned_to = run_.user_has_turned_to(now)) run_.users = turned_to;
    const bool writes = keys && keys->have_waited() > 0ms;
    const auto is_in_his_way = [run = run_, writes](const DesktopNow& now) {
        return run.has_come_for_run(now) || (writes && run.has_come_unasked(now));
    };
    const DesktopWindow* const his = now.find(run_.users);
    const WindowId before = used_before(now);
    const bool is_in_way = is_in_his_way(now), turns_to_it = before != 0 && keys && keys->change_window();
    bool is_back = false;
    if (his && !his->minimized && (is_in_way || turns_to_it)) {
        if (is_in_way) close_menus(now.front.id);
        if (turns_to_it) (void)windows_.activate(before);
        is_back = windows_.activate(run_.users).has_value();
    }
    const auto hand_on = [&windows = windows_, &desktop = desktop_, is_in_his_way, users = run_.users, keys,
                          is_back] {
        // What the run has asked its program for may have opened in this moment.
        if (is_back && is_in_his_way({windows, desktop.history()})) (void)windows.activate(users);
        if (keys) keys->hand_on();
    };
    if (is_back && caret_in_ == run_.users)
        put_caret_back_(hand_on);
    else
        hand_on();
    return is_back;
}

// Before the one that he is in now. The run's own has come between the two, where his keys would find it.
WindowId KeyboardLoan::used_before(const DesktopNow& now) {
    std::ranges::stable_sort(users_order_, std::greater(),
                             [&](WindowId id) { return now.history.user_pressed_in(id); });
    std::erase(users_order_, run_.users);
    users_order_.insert(users_order_.begin(), run_.users);
    const auto is_in_sight = [&](WindowId id) {
        const DesktopWindow* const window = now.find(id);
        return window && id != run_.users && !window->minimized && !window->elsewhere &&
               !window->part_of_desktop && // the run may only know of it
               (run_.is_untouched(*window) || !run_.is_own(*window, now.history));
    };
    const auto before = std::ranges::find_if(users_order_, is_in_sight);
    return before == users_order_.end() ? 0 : *before;
}

// One that is open may hold all keys, whatever window is in front.
void KeyboardLoan::close_menus(WindowId window) {
    constexpr Milliseconds time_to_close = 300ms;
    const auto is_open = [&] { return windows_.has_open_menu(window); };
    const auto press_escape = [&] { return desktop_.press_escape(), Result<>(); };
    (void)close_popups(windows_, window, is_open, press_escape, time_to_close);
}

// None: what lies at that place now. What has come up a moment ago may lie over the one that he saw there.
WindowId KeyboardLoan::meant_by_click(WindowId front) {
    constexpr Milliseconds time_to_hear = 100ms;
    for (auto waited = 0ms; waited < time_to_hear; waited += between_looks) {
        const DesktopHistory history = desktop_.history();
        const auto came_up = history.of(front).came_forward.at;
        if (came_up < now_on_clock() - DesktopHistory::time_to_notice) return 0;
        for (const auto& [id, past] : history.windows)
            if (past.clicked_in > came_up) return id;
        system_clock().sleep(between_looks);
    }
    return 0;
}

} // namespace zizo
