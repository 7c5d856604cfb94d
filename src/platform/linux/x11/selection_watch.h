#pragma once

#include "platform/linux/x11/x_connection.h"

namespace zizo {

// Tells whether a program has selected a text when its window got the keyboard again: it offers that as
// PRIMARY, also where it describes none of its fields.
class SelectionWatch {
public:
    explicit SelectionWatch(xcb_window_t window);
    bool has_selected();

private:
    XConnection x_;
    xcb_window_t window_;
    std::uint8_t selection_event_ = 0; // 0: the server tells of none
    bool has_keyboard_ = false, has_selected_ = false;
};

} // namespace zizo
