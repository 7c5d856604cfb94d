// Raw key and button events of XInput 2, through XCB.
#include "platform/linux/x11/key_watch.h"

#include "base/files.h"
#include "base/running_process.h"
#include "platform/desktop_windows.h"
#include "platform/linux/x11/window_tree.h"

#include <fmt/format.h>
#include <xcb/xinput.h>

#include <algorithm>
#include <array>
#include <fstream>

namespace zizo {

namespace {

constexpr Milliseconds between_looks = 2ms;
// A program may be at work for other reasons, such as a film.
constexpr Milliseconds long_idle = 1s, slowest_keys = 30s;

bool is_at_work(std::uint32_t process) {
    const auto running = running_process(pid_t(process));
    return running && !running->sleeps;
}

// Where the machine or the X server keeps us from looking, it may keep others from their work too, so each
// look counts for no more than a moment.
class IdleTime {
public:
    std::chrono::steady_clock::duration after_look(bool is_at_work) {
        const auto now = system_clock().steady_now();
        idle_ += std::min<std::chrono::steady_clock::duration>(now - last_look_, a_moment);
        if (is_at_work) idle_ = {};
        last_look_ = now;
        return idle_;
    }

private:
    static constexpr Milliseconds a_moment = 4ms;
    std::chrono::steady_clock::duration idle_{};
    std::chrono::steady_clock::time_point last_look_ = system_clock().steady_now();
};

// The process and those that it has started for its work.
std::vector<std::uint32_t> with_helpers(std::uint32_t process) {
    std::vector<std::uint32_t> all{process};
    std::ifstream helpers(fmt::format("/proc/{0}/task/{0}/children", process));
    for (std::uint32_t helper = 0; helpers >> helper;)
        all.push_back(helper);
    return all;
}

} // namespace

KeyWatch::KeyWatch() {
    x_.hear_all_presses();
    first_focus_ = x_.focus();
}

bool KeyWatch::user_has_pressed() {
    take_events();
    return seen_ > own_;
}

bool KeyWatch::keyboard_has_moved() {
    return x_.works() && client_of(x_, x_.focus()) != client_of(x_, first_focus_);
}

bool KeyWatch::keyboard_has_changed_window() {
    return x_.works() && frame_of(x_, x_.focus()) != frame_of(x_, first_focus_);
}

std::string KeyWatch::program() { return program_of_process(process()); }

std::uint64_t KeyWatch::window_in_process() { return std::uint64_t(process()) << 32 | first_focus_; }

bool KeyWatch::program_is_at_work() { return is_at_work(process()); }

std::uint32_t KeyWatch::process() { return ProcessQuestion(x_, std::array{first_focus_}).answer().front(); }

// A program answers a ping when it has dealt with all that came before.
bool KeyWatch::wait_until_keys_are_read(Milliseconds guess, Milliseconds limit, std::stop_token stop) {
    const xcb_window_t window = windows_in(x_, std::array{frame_of(x_, x_.focus())}).front();
    if (!answers_pings(window)) return wait_until_idle(guess, std::min<Milliseconds>(limit, 3s), stop);

    // Programs differ in whom they address.
    const std::uint32_t where_answers_go =
        XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_change_window_attributes(x_, x_.root(), XCB_CW_EVENT_MASK, &where_answers_go);
    xcb_client_message_event_t ping{
        .response_type = XCB_CLIENT_MESSAGE, .format = 32, .window = window, .type = x_.atom("WM_PROTOCOLS")};
    std::ranges::copy(std::array{x_.atom("_NET_WM_PING"), std::uint32_t(own_), window}, ping.data.data32);
    x_.send(ping, window);
    answered_ = false;
    for (auto waited = 0ms; waited < limit && system_clock().sleep(between_looks, stop);
         waited += between_looks) {
        take_events();
        if (answered_) return true;
        if (!answers_pings(window)) return false; // it has closed
    }
    return false;
}

// The system counts how often a process was woken, and each key wakes the input method.
void KeyWatch::wait_until_keys_have_passed(std::uint32_t input_method, Milliseconds guess,
                                           const std::stop_token& stop) {
    if (input_method == 0) return;
    const auto processes = with_helpers(input_method);
    std::string before;
    IdleTime method, both;
    const auto start = system_clock().steady_now();
    while (system_clock().steady_now() - start < slowest_keys) {
        std::string counts;
        for (const std::uint32_t process : processes)
            counts += read_file(fmt::format("/proc/{}/status", process)).value_or("");
        const bool is_passing = counts != before || std::ranges::any_of(processes, is_at_work);
        before = std::move(counts);
        if (both.after_look(is_passing || program_is_at_work()) >= guess) return;
        if (method.after_look(is_passing) >= long_idle) return;
        if (!system_clock().sleep(1ms, stop)) return;
    }
}

// Some programs are always at work, so that is no failure.
bool KeyWatch::wait_until_idle(Milliseconds so_long, Milliseconds limit, const std::stop_token& stop) {
    IdleTime program;
    const auto start = system_clock().steady_now();
    // To ask the server each time keeps us from counting while the program only waits for the server.
    while (program.after_look(program_is_at_work()) < so_long && system_clock().steady_now() - start < limit)
        if (!system_clock().sleep(between_looks, stop)) return false;
    return true;
}

bool KeyWatch::answers_pings(xcb_window_t window) {
    return std::ranges::count(x_.numbers(window, "WM_PROTOCOLS"), x_.atom("_NET_WM_PING")) > 0;
}

void KeyWatch::take_events() {
    x_.focus(); // all that happened until now has then arrived
    while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) {
        const int type = event->response_type & 0x7f;
        seen_ += type == XCB_GE_GENERIC;
        if (type != XCB_CLIENT_MESSAGE) continue;
        const auto& words = reinterpret_cast<const xcb_client_message_event_t&>(*event).data.data32;
        answered_ |= words[0] == x_.atom("_NET_WM_PING") && words[1] == std::uint32_t(own_);
    }
}

} // namespace zizo
