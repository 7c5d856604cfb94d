#pragma once

#include "base/clock.h"
#include "platform/linux/x11/x_connection.h"

#include <cstdint>
#include <stop_token>
#include <string>

namespace zizo {

// While it lives it counts every press of a key or a mouse button. Those beyond our own are the user's, on
// whatever device they come: a remote user's come on the same one as ours.
class KeyWatch {
public:
    KeyWatch();

    void note_own_press() { ++own_; }
    bool user_has_pressed();
    bool keyboard_has_moved(); // to another program than the one that had it at first
    bool keyboard_has_changed_window();
    xcb_window_t window() const { return first_focus_; } // that had it at first
    std::uint32_t process();                             // whose it is
    std::string program();                               // the same
    std::uint64_t window_in_process(); // the same: the server gives the numbers of windows again
    bool program_is_at_work();

    // Until the program with the keyboard has come to the last key that was pressed. False: it hangs, or
    // the stop came. One that can't be asked has to be idle for as long as we `guess`.
    bool wait_until_keys_are_read(Milliseconds guess, Milliseconds limit, std::stop_token stop = {});
    // Programs hand each key to the input method, if there is one, and read on before it answers. All whom a
    // key passes have to be idle for as long as we `guess`.
    void wait_until_keys_have_passed(std::uint32_t input_method, Milliseconds guess,
                                     const std::stop_token& stop = {});
    // Until the program with the keyboard has had nothing to do for so long. False: the stop came.
    bool wait_until_idle(Milliseconds so_long, Milliseconds limit, const std::stop_token& stop);

private:
    bool answers_pings(xcb_window_t window);
    void take_events();

    XConnection x_;
    xcb_window_t first_focus_;
    std::uint64_t own_ = 0, seen_ = 0;
    bool answered_ = false;
};

} // namespace zizo
