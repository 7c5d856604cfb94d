// EWMH hints on our own windows, through XCB.
#include "platform/window_hints.h"

#include "platform/linux/x11/x_connection.h"

#include <xcb/shape.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

namespace zizo {

namespace {

// A rounded panel row by row, its straight part as one rectangle.
void add_rows(std::vector<xcb_rectangle_t>& rows, const OwnWindows::Panel& panel) {
    const Rect& box = panel.box;
    if (box.empty()) return;
    const auto add = [&](int inset, int y, int height) {
        rows.push_back({std::int16_t(box.x + inset), std::int16_t(y), std::uint16_t(box.width - 2 * inset),
                        std::uint16_t(height)});
    };
    const double radius = std::clamp(panel.corner_diameter, 0, std::min(box.width, box.height)) / 2.0;
    const int corner_rows = int(radius);
    for (int row = 0; row < corner_rows; ++row) {
        const double height = radius - row - 0.5;
        const int inset = int(std::lround(radius - std::sqrt(radius * radius - height * height)));
        add(inset, box.y + row, 1);
        add(inset, int(box.bottom()) - 1 - row, 1);
    }
    if (box.height > 2 * corner_rows) add(0, box.y + corner_rows, box.height - 2 * corner_rows);
}

class XWindowHints final : public WindowHints {
public:
    void set_in_taskbar(std::uint64_t window, bool in_taskbar, bool shown) override {
        if (!x_.works()) return;
        if (shown)
            tell_window_manager(window, "_NET_WM_STATE",
                                {in_taskbar ? 0u : 1u, x_.atom("_NET_WM_STATE_SKIP_TASKBAR"),
                                 x_.atom("_NET_WM_STATE_SKIP_PAGER"), 1});
        else
            write_state(window, in_taskbar);
    }

    void activate(std::uint64_t window) override {
        constexpr std::uint32_t by_the_user = 2; // what an application asks for itself may be refused
        if (x_.works()) tell_window_manager(window, "_NET_ACTIVE_WINDOW", {by_the_user});
    }

    void set_shape(std::uint64_t window, std::span<const OwnWindows::Panel> panels) override {
        if (!x_.works() || !x_.has(xcb_shape_id)) return;
        std::vector<xcb_rectangle_t> rows;
        for (const auto& panel : panels)
            add_rows(rows, panel);
        for (const auto kind : {XCB_SHAPE_SK_BOUNDING, XCB_SHAPE_SK_INPUT}) {
            if (panels.empty())
                xcb_shape_mask(x_, XCB_SHAPE_SO_SET, kind, window, 0, 0, XCB_NONE);
            else
                xcb_shape_rectangles(x_, XCB_SHAPE_SO_SET, kind, XCB_CLIP_ORDERING_UNSORTED, window, 0, 0,
                                     rows.size(), rows.data());
        }
        finish();
    }

private:
    void tell_window_manager(std::uint64_t window, std::string_view what, std::array<std::uint32_t, 5> data) {
        xcb_client_message_event_t message{};
        message.response_type = XCB_CLIENT_MESSAGE;
        message.format = 32;
        message.window = xcb_window_t(window);
        message.type = x_.atom(what);
        std::ranges::copy(data, message.data.data32);
        xcb_send_event(x_, 0, x_.root(),
                       XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                       reinterpret_cast<const char*>(&message));
        finish();
    }

    // Qt adds its own part to what it finds there when it shows the window.
    void write_state(std::uint64_t window, bool in_taskbar) {
        const std::array hidden = {x_.atom("_NET_WM_STATE_SKIP_TASKBAR"),
                                   x_.atom("_NET_WM_STATE_SKIP_PAGER")};
        xcb_change_property(x_, XCB_PROP_MODE_REPLACE, xcb_window_t(window), x_.atom("_NET_WM_STATE"),
                            XCB_ATOM_ATOM, 32, in_taskbar ? 0 : hidden.size(), hidden.data());
        finish();
    }

    // Waits until the server has done it, so that what Qt asks next on its own connection comes
    // after.
    void finish() {
        Reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus_reply(x_, xcb_get_input_focus(x_), nullptr));
        x_.discard_events();
    }

    XConnection x_;
};

} // namespace

std::unique_ptr<WindowHints> window_hints() { return std::make_unique<XWindowHints>(); }

} // namespace zizo
