// Input regions of the X11 SHAPE extension.
#include "platform/linux/x11/click_through.h"

namespace zizo {

ClickThrough::ClickThrough(XConnection& x, std::span<const xcb_window_t> frames)
    : x_(x), before_(read_shapes(frames)) {
    for (const Shape& shape : before_)
        set(shape.frame, {});
    // The click takes another way to the server, so this has to be there before.
    x_.focus();
}

ClickThrough::~ClickThrough() {
    for (const Shape& shape : before_) {
        if (shape.takes_clicks.empty())
            xcb_shape_mask(x_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, shape.frame, 0, 0, XCB_NONE);
        else
            set(shape.frame, shape.takes_clicks);
    }
    xcb_flush(x_);
}

std::vector<ClickThrough::Shape> ClickThrough::read_shapes(std::span<const xcb_window_t> frames) {
    std::vector<Shape> shapes;
    for (const xcb_window_t frame : frames) {
        const auto place = place_of_frame(x_, frame);
        const auto shape =
            x_.ask(xcb_shape_get_rectangles, xcb_shape_get_rectangles_reply, frame, XCB_SHAPE_SK_INPUT);
        if (!place || !shape) continue;
        const std::span parts(xcb_shape_get_rectangles_rectangles(shape.get()),
                              std::size_t(xcb_shape_get_rectangles_rectangles_length(shape.get())));
        if (parts.empty()) continue; // it lets them through already
        // A window without a shape of its own tells its whole area, and has to follow its size again later.
        const bool is_whole = parts.size() == 1 && parts[0].width >= place->outer.width - 2 * place->border &&
                              parts[0].height >= place->outer.height - 2 * place->border;
        shapes.push_back({frame, {}});
        if (!is_whole) shapes.back().takes_clicks.assign(parts.begin(), parts.end());
    }
    return shapes;
}

void ClickThrough::set(xcb_window_t frame, std::span<const xcb_rectangle_t> takes_clicks) {
    xcb_shape_rectangles(x_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, XCB_CLIP_ORDERING_UNSORTED, frame, 0, 0,
                         std::uint32_t(takes_clicks.size()), takes_clicks.data());
}

} // namespace zizo
