// Windows by EWMH, and raw key and button events of XInput 2, through XCB.
#include "platform/linux/x11/desktop_history.h"

#include "platform/linux/x11/window_tree.h"

#include <sys/socket.h>
#include <xcb/xinput.h>

#include <algorithm>
#include <array>
#include <utility>

namespace zizo {

namespace {

DesktopHistory::Time now() { return std::chrono::steady_clock::now(); }

} // namespace

// Events are selected before the present state is read, so that a change in between is told and
// not lost. The thread starts last, when all that it uses is there.
DesktopHistoryKeeper::DesktopHistoryKeeper() {
    const std::uint32_t properties = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_change_window_attributes(x_, x_.root(), XCB_CW_EVENT_MASK, &properties);
    x_.hear_all_presses();
    for (const std::uint32_t window : x_.numbers(x_.root(), "_NET_CLIENT_LIST"))
        history_.windows[window]; // was there before
    if (const auto front = x_.numbers(x_.root(), "_NET_ACTIVE_WINDOW"); !front.empty())
        in_front_ = front.front();
    // Without a time it counts as older than any later moment, so window_covered_by can fall back
    // on it.
    orders_.push_back({{}, x_.numbers(x_.root(), "_NET_CLIENT_LIST_STACKING")});
    follower_ = std::thread([this] { follow(); });
}

DesktopHistoryKeeper::~DesktopHistoryKeeper() {
    // Ends the follower's xcb_wait_for_event, which then returns null. On a broken connection it
    // returns by itself.
    if (x_.works()) shutdown(xcb_get_file_descriptor(x_), SHUT_RDWR);
    follower_.join();
}

// Each entry cancels one press that the server reports within two seconds, see was_ours.
void DesktopHistoryKeeper::note_own_press(bool of_key) {
    const std::lock_guard held(lock_);
    (of_key ? own_keys_ : own_clicks_).push_back(now());
}

void DesktopHistoryKeeper::note_waiting_click() {
    const std::lock_guard held(lock_);
    // The click isn't counted yet: note_late_click does that once it arrives. If its event is
    // still to come, note_press drops it by click_waits_since_.
    last_click_.reset();
    // Whatever comes forward from now on may do so for it, long before it is known where it goes.
    history_.user_pressed = click_waits_since_ = now();
}

DesktopHistory DesktopHistoryKeeper::history() {
    constexpr Milliseconds time_to_be_held = 100ms;
    std::unique_lock held(lock_);
    // A click that nobody declared waiting within 100 ms did arrive at once, and is counted now
    // with its original time.
    if (last_click_ && now() - last_click_->at > time_to_be_held) {
        // Taken out under the lock, so that two callers can't count it twice. The lock is then
        // released because note_press_in takes the same one.
        const Click click = *std::exchange(last_click_, std::nullopt);
        held.unlock();
        note_press_in(click.window, Pressed::button, click.at);
        held.lock();
    }
    return history_;
}

void DesktopHistoryKeeper::follow() {
    constexpr std::uint32_t first_of_wheel = 4, last_of_wheel = 7;
    const auto in_front = x_.atom("_NET_ACTIVE_WINDOW"), open = x_.atom("_NET_CLIENT_LIST"),
               order = x_.atom("_NET_CLIENT_LIST_STACKING");
    while (const Reply<xcb_generic_event_t> event{xcb_wait_for_event(x_)}) {
        const int type = event->response_type & 0x7f;
        if (type == XCB_GE_GENERIC) {
            const auto& press = reinterpret_cast<const xcb_input_raw_button_press_event_t&>(*event);
            const bool is_wheel = press.detail >= first_of_wheel && press.detail <= last_of_wheel;
            // The kind is checked first, since for a key the detail is a key code and could lie in
            // the wheel's range.
            note_press(press.event_type == XCB_INPUT_RAW_KEY_PRESS ? Pressed::key
                       : is_wheel                                  ? Pressed::wheel
                                                                   : Pressed::button);
        } else if (type == XCB_PROPERTY_NOTIFY) {
            const auto what = reinterpret_cast<const xcb_property_notify_event_t&>(*event).atom;
            if (what == in_front || what == open) follow_windows();
            if (what == order) follow_order();
        }
    }
}

void DesktopHistoryKeeper::follow_windows() {
    // Both are asked before the lock is taken, so that nobody waits for the server's answers.
    const auto open = asking_.numbers(asking_.root(), "_NET_CLIENT_LIST");
    const auto in_front = asking_.numbers(asking_.root(), "_NET_ACTIVE_WINDOW");
    const std::lock_guard held(lock_);
    const DesktopHistory::Change change{now(), history_.user_pressed};
    std::erase_if(history_.windows,
                  [&](const auto& each) { return std::ranges::count(open, each.first) == 0; });
    for (const std::uint32_t window : open)
        if (const auto [place, is_new] = history_.windows.try_emplace(window); is_new)
            place->second.opened = change;
    // The window manager may say that a window is in front before it lists it.
    const auto listed = std::ranges::find_first_of(open, in_front);
    // A front window that isn't listed yet counts as none. The change of the list brings us here
    // again, and only then does it count as come forward.
    const WindowId front = listed == open.end() ? 0 : *listed;
    if (std::exchange(in_front_, front) != front && front != 0) history_.windows[front].came_forward = change;
}

// They come on the same device as a remote user's.
bool DesktopHistoryKeeper::was_ours(Pressed what) {
    constexpr auto longest_way = std::chrono::seconds(2);
    const std::lock_guard held(lock_);
    auto& own = what == Pressed::key ? own_keys_ : own_clicks_;
    // A press of ours that was never reported would otherwise swallow one of the user's later.
    while (!own.empty() && own.front() < now() - longest_way)
        own.pop_front();
    if (own.empty()) return false;
    own.pop_front();
    return true;
}

void DesktopHistoryKeeper::note_press(Pressed what) {
    if (was_ours(what)) return;
    const WindowId pressed = pressed_window(what);
    const WindowId covered = what == Pressed::key ? 0 : window_covered_by(pressed);
    if (what == Pressed::key || !are_clicks_late_) {
        note_press_in(pressed, what, now());
    } else {
        constexpr Milliseconds slowest_news = 50ms; // "it waits" may come first
        const std::lock_guard held(lock_);
        // A click whose event follows note_waiting_click within 50 ms is the waiting one and is
        // left to note_late_click. Any other stays in last_click_ until history() finds it old
        // enough.
        if (now() - click_waits_since_ > slowest_news) last_click_ = {pressed, now()};
    }
    if (covered != 0) note_press_in(covered, what, now());
}

void DesktopHistoryKeeper::note_press_in(WindowId pressed, Pressed what, DesktopHistory::Time at) {
    const std::lock_guard held(lock_);
    // A click counted late carries a past time, which must not set the latest press back.
    history_.user_pressed = std::max(history_.user_pressed, at);
    const auto window = history_.windows.find(pressed);
    if (window == history_.windows.end()) return;
    DesktopHistory::Window& there = window->second;
    // Worked out before the times below are overwritten. A window never used before has empty
    // times, so its first press begins a new stretch of work.
    const bool had_paused = at - std::max(there.typed_in, there.clicked_in) >= DesktopHistory::long_pause;
    if (had_paused) there.works_since = at;
    (what == Pressed::key ? there.typed_in : there.clicked_in) = at;
    // The wheel counts as activity in clicked_in, but not as a touch.
    if (what != Pressed::wheel) there.touched = at;
}

void DesktopHistoryKeeper::follow_order() {
    constexpr std::size_t most = 16;
    // Only the follower's thread uses orders_ once it runs, so no lock is needed.
    orders_.push_back({now(), asking_.numbers(asking_.root(), "_NET_CLIENT_LIST_STACKING")});
    if (orders_.size() > most) orders_.pop_front();
}

// What has come up a moment ago may have got a click that was meant for the window that he saw there before.
WindowId DesktopHistoryKeeper::window_covered_by(WindowId clicked) {
    constexpr Milliseconds time_to_come_up = 100ms;
    const DesktopHistory known = history();
    const auto front = known.windows.find(clicked);
    if (front == known.windows.end() ||
        now() - front->second.came_forward.at > DesktopHistory::time_to_notice)
        return 0;
    // The order may be told a little before the window counts as come forward. If it came at 10.00
    // s and orders date from 9.00 and 9.95, the limit is 9.90 and the one from 9.00 shows what the
    // user saw.
    const auto came_up = front->second.came_forward.at - time_to_come_up;
    const auto before = std::ranges::find_if(orders_.rbegin(), orders_.rend(),
                                             [&](const Order& order) { return order.since < came_up; });
    const auto pointer = asking_.pointer();
    if (before == orders_.rend() || !pointer) return 0;
    const auto is_there = [&](std::uint32_t window) {
        const auto place = place_on_screen(asking_, window);
        return place && place->contains({pointer->root_x, pointer->root_y}) && asking_.is_shown(window);
    };
    // From the top down, as the topmost is last. If the clicked window itself was on top at this
    // point before, nothing was covered.
    const auto seen = std::ranges::find_if(before->windows.rbegin(), before->windows.rend(), is_there);
    return seen == before->windows.rend() || *seen == clicked ? 0 : *seen;
}

// A click in an open menu counts for the window that the menu belongs to.
xcb_window_t DesktopHistoryKeeper::pressed_window(Pressed what) {
    const auto pointer = asking_.pointer();
    if (what != Pressed::key && pointer && pointer->child != XCB_NONE) {
        const auto kind =
            asking_.ask(xcb_get_window_attributes, xcb_get_window_attributes_reply, pointer->child);
        // Menus bypass the window manager by override_redirect. For them, as for keys, the window
        // with the keyboard is taken below.
        if (kind && !kind->override_redirect) return windows_in(asking_, std::array{pointer->child}).front();
    }
    const xcb_window_t frame = frame_of(asking_, asking_.focus());
    return frame == XCB_NONE ? frame : windows_in(asking_, std::array{frame}).front();
}

} // namespace zizo
