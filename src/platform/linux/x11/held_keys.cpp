// Grabs of single keyboards by XInput 2, through XCB. Unlike one of all keyboards together it takes the
// keyboard from no program, so that none closes a list or forgets its selection.
#include "platform/linux/x11/held_keys.h"

#include "base/comes_to_be.h"
#include "platform/linux/x11/typing_layout.h"

#include <xcb/xtest.h>
#include <xkbcommon/xkbcommon-keysyms.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds longest_wait = 3s, longest_wait_of_click = 1s, between_looks = 10ms;
constexpr Milliseconds time_to_let_go = 300ms, time_to_turn = 150ms;

} // namespace

HeldKeys::HeldKeys(XConnection& x, UserActivity& activity, const TypingLayout& layout)
    : x_(x), activity_(activity), escape_(layout.key_with(XKB_KEY_Escape)),
      alt_(layout.key_with(XKB_KEY_Alt_L)), tab_(layout.key_with(XKB_KEY_Tab)) {
    const Keyboards keyboards = keyboards_of(x_);
    if (keyboards.all.empty()) return;
    devices_ = keyboards.all;
    ours_ = keyboards.of_tests;
    for (const auto device : devices_)
        hold(device);
    hold_clicks(true);
    xcb_flush(x_);
    limit_ = std::jthread([this](const std::stop_token& stop) {
        while (system_clock().sleep(between_looks, stop)) {
            const std::lock_guard held(lock_);
            if (devices_.empty()) return;
            read_events();
            if (first_) look_at_pointer();
            if (click_ && system_clock().steady_now() > *click_ + longest_wait_of_click) let_click_go();
            if (first_ && system_clock().steady_now() > waiting_since_ + longest_wait) return send_all();
        }
    });
}

HeldKeys::~HeldKeys() {
    limit_.request_stop();
    if (limit_.joinable()) limit_.join();
    hand_on();
}

void HeldKeys::hand_on() {
    const std::lock_guard held(lock_);
    send_all();
}

void HeldKeys::hand_on_click() {
    const std::lock_guard held(lock_);
    let_click_go();
}

void HeldKeys::wait_anew() {
    const std::lock_guard held(lock_);
    waiting_since_ = system_clock().steady_now();
}

Milliseconds HeldKeys::have_waited() {
    const std::lock_guard held(lock_);
    if (devices_.empty() || (!first_ && !click_)) return 0ms;
    const bool has_escape = std::ranges::count(strokes_, escape_, &Stroke::code) > 0;
    if (has_escape || is_about_to_click_ || click_) return Milliseconds::max();
    return std::chrono::ceil<Milliseconds>(system_clock().steady_now() - *first_);
}

// A hand needs a moment from Alt to Tab.
bool HeldKeys::change_window() {
    bool change = false;
    const auto is_told = [&] {
        const std::lock_guard held(lock_);
        read_all_events();
        bool holds_alt = false;
        for (const Stroke& stroke : devices_.empty() ? std::vector<Stroke>() : strokes_) {
            if (stroke.code == alt_) holds_alt = stroke.down;
            change |= holds_alt && stroke.code == tab_;
        }
        return change || !holds_alt;
    };
    comes_to_be(is_told, time_to_let_go, between_looks);
    return change;
}

bool HeldKeys::is_only_a_click() {
    const std::lock_guard held(lock_);
    return click_ && !first_;
}

bool HeldKeys::have_been_handed_on() {
    const std::lock_guard held(lock_);
    return devices_.empty();
}

void HeldKeys::put_pointer(Point place) {
    const std::lock_guard held(lock_);
    x_.put_pointer(place);
    if (pointer_) pointer_ = place;
}

HeldKeys::Passage::Passage(HeldKeys& keys) : keys_(keys), lock_(keys.lock_) {
    if (keys_.devices_.empty()) return;
    keys_.wait_until_let_go(keys_.ours_);
    keys_.let_go(keys_.ours_);
}

HeldKeys::Passage::~Passage() {
    if (!keys_.devices_.empty()) keys_.hold(keys_.ours_);
    xcb_ungrab_server(keys_.x_);
}

HeldKeys::ClickPassage::ClickPassage(HeldKeys& keys) : keys_(keys) {
    const std::lock_guard held(keys_.lock_);
    if (!keys_.devices_.empty()) keys_.hold_clicks(false);
}

HeldKeys::ClickPassage::~ClickPassage() {
    const std::lock_guard held(keys_.lock_);
    if (!keys_.devices_.empty()) keys_.hold_clicks(true);
    xcb_flush(keys_.x_);
}

bool HeldKeys::has_click() {
    const std::lock_guard held(lock_);
    read_all_events();
    return click_.has_value();
}

void HeldKeys::take_events() {
    const std::lock_guard held(lock_);
    read_events();
}

void HeldKeys::hold(xcb_input_device_id_t device) {
    constexpr std::uint32_t keys = XCB_INPUT_XI_EVENT_MASK_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_KEY_RELEASE;
    constexpr auto mode = XCB_INPUT_GRAB_MODE_22_ASYNC;
    const auto asked = xcb_input_xi_grab_device(x_, x_.root(), XCB_CURRENT_TIME, XCB_NONE, device, mode, mode,
                                                XCB_INPUT_GRAB_OWNER_NO_OWNER, 1, &keys);
    xcb_discard_reply(x_, asked.sequence);
}

void HeldKeys::let_go(xcb_input_device_id_t device) {
    xcb_input_xi_ungrab_device(x_, XCB_CURRENT_TIME, device);
}

void HeldKeys::send(Stroke stroke) {
    xcb_test_fake_input(x_, stroke.down ? XCB_KEY_PRESS : XCB_KEY_RELEASE, stroke.code, XCB_CURRENT_TIME,
                        XCB_NONE, 0, 0, 0);
}

// The server keeps what the pointer does after the press, and then looks anew which window it is over. The
// wheel turns where it is: nobody writes there for that.
void HeldKeys::hold_clicks(bool hold) {
    activity_.expect_late_clicks(hold);
    for (const std::uint8_t button : {XCB_BUTTON_INDEX_1, XCB_BUTTON_INDEX_2, XCB_BUTTON_INDEX_3})
        if (hold)
            xcb_grab_button(x_, 0, x_.root(), XCB_EVENT_MASK_BUTTON_PRESS, XCB_GRAB_MODE_SYNC,
                            XCB_GRAB_MODE_ASYNC, XCB_NONE, XCB_NONE, button, XCB_MOD_MASK_ANY);
        else
            xcb_ungrab_button(x_, button, x_.root(), XCB_MOD_MASK_ANY);
}

void HeldKeys::let_click_go() {
    if (!std::exchange(click_, std::nullopt)) return;
    xcb_allow_events(x_, XCB_ALLOW_REPLAY_POINTER, XCB_CURRENT_TIME);
    xcb_flush(x_);
    activity_.note_late_click();
}

void HeldKeys::read_events() {
    while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) {
        if ((event->response_type & 0x7f) == XCB_BUTTON_PRESS) {
            click_ = system_clock().steady_now();
            activity_.note_waiting_click();
        }
        if ((event->response_type & 0x7f) != XCB_GE_GENERIC || devices_.empty()) continue;
        const auto& key = reinterpret_cast<const xcb_input_key_press_event_t&>(*event);
        const bool down = key.event_type == XCB_INPUT_KEY_PRESS;
        const auto code = xcb_keycode_t(key.detail);
        // What was down before has already come up for the programs.
        if (!down && std::ranges::count(ends_of_pressed(), code, &Stroke::code) == 0) continue;
        strokes_.push_back({code, down, key.sourceid});
        if (!first_) first_ = waiting_since_ = system_clock().steady_now();
    }
}

std::vector<HeldKeys::Stroke> HeldKeys::ends_of_pressed() const {
    std::vector<Stroke> ends;
    for (const Stroke& stroke : strokes_) {
        std::erase_if(ends, [&](const Stroke& end) { return end.code == stroke.code; });
        if (stroke.down) ends.push_back({stroke.code, false, stroke.device});
    }
    return ends;
}

void HeldKeys::read_all_events() {
    x_.focus(); // all that was pressed until now has then arrived
    read_events();
}

void HeldKeys::look_at_pointer() {
    constexpr int nudge = 10; // by a hand that only types
    const auto now = x_.pointer();
    if (!now) return;
    if (!pointer_) pointer_ = Point{now->root_x, now->root_y};
    is_about_to_click_ |=
        std::abs(now->root_x - pointer_->x) > nudge || std::abs(now->root_y - pointer_->y) > nudge;
}

// A key that is down can't go down once more, and one that comes up on another device would stay down. Then
// the server hears nobody else, so that none goes down meanwhile. While he holds Alt he may still be choosing
// a window, but the pointer can't go on before his click does.
void HeldKeys::wait_until_let_go(xcb_input_device_id_t device) {
    for (auto waited = 0ms;; waited += between_looks) {
        xcb_grab_server(x_);
        read_all_events();
        auto ends = ends_of_pressed();
        if (device != 0) std::erase_if(ends, [&](Stroke end) { return end.device != device; });
        const bool is_choosing = !click_ && std::ranges::count(ends, alt_, &Stroke::code) > 0;
        if (ends.empty() || waited >= (is_choosing ? longest_wait : time_to_let_go)) {
            std::ranges::for_each(ends, [&](Stroke end) { send(end); });
            strokes_.insert(strokes_.end(), ends.begin(), ends.end());
            return;
        }
        xcb_ungrab_server(x_);
        xcb_flush(x_);
        system_clock().sleep(between_looks);
    }
}

// The window manager hears that Alt goes up only when it has taken the keyboard, and what he has typed behind
// that is meant for the window to which it leads.
void HeldKeys::send_up_to_last_alt() {
    const auto is_end_of_alt = [&](Stroke stroke) { return stroke.code == alt_ && !stroke.down; };
    for (;;) {
        auto end = std::ranges::find_if(strokes_, is_end_of_alt);
        if (end == strokes_.end()) return;
        if (end == strokes_.begin()) ++end;
        let_go(ours_);
        std::for_each(strokes_.begin(), end, [&](Stroke stroke) { send(stroke); });
        strokes_.erase(strokes_.begin(), end);
        hold(ours_); // or what a remote user types now would overtake the rest
        xcb_ungrab_server(x_);
        xcb_flush(x_);
        system_clock().sleep(time_to_turn);
        wait_until_let_go();
    }
}

void HeldKeys::send_all() {
    if (devices_.empty()) return;
    wait_until_let_go();
    send_up_to_last_alt();
    for (const auto device : std::exchange(devices_, {}))
        let_go(device);
    std::ranges::for_each(strokes_, [&](Stroke stroke) { send(stroke); });
    hold_clicks(false);
    xcb_ungrab_server(x_);
    let_click_go();
    xcb_flush(x_);
}

} // namespace zizo
