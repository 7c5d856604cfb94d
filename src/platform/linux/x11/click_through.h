#pragma once

#include "platform/linux/x11/window_tree.h"

#include <xcb/shape.h>

#include <span>
#include <vector>

namespace zizo {

// While it lives, clicks go through these windows to what lies below them.
class ClickThrough {
public:
    ClickThrough(XConnection& x, std::span<const xcb_window_t> frames);
    ClickThrough(const ClickThrough&) = delete;
    ~ClickThrough();

private:
    struct Shape {
        xcb_window_t frame;
        std::vector<xcb_rectangle_t> takes_clicks; // none: all of it
    };
    std::vector<Shape> read_shapes(std::span<const xcb_window_t> frames);
    void set(xcb_window_t frame, std::span<const xcb_rectangle_t> takes_clicks);

    XConnection& x_;
    std::vector<Shape> before_;
};

} // namespace zizo
