#pragma once

#include "platform/linux/x11/x_connection.h"

namespace zizo {

// Tells whether a program has marked a text when its window got the keyboard again: it offers that as
// PRIMARY, also where it describes none of its fields.
class MarkingWatch {
public:
    explicit MarkingWatch(xcb_window_t window);
    bool has_marked();

private:
    XConnection x_;
    xcb_window_t window_;
    std::uint8_t marking_ = 0; // the event
    bool has_keyboard_ = false, has_marked_ = false;
};

} // namespace zizo
