#pragma once

#include "platform/geometry.h"
#include "platform/linux/x11/x_connection.h"

#include <xcb/res.h>

#include <optional>
#include <span>
#include <vector>

// A window manager puts a program's window into a frame of its own, and the frame, or without a manager the
// window itself, stands directly below the root window. Titles belong to the program's window, places and
// pixels to the frame.
namespace zizo {

// The frame around a window; XCB_NONE when the window has gone.
xcb_window_t frame_of(XConnection& x, xcb_window_t window);
bool lies_in(XConnection& x, xcb_window_t window, xcb_window_t outer); // or is the same

// For each frame the program's window in it; the frame itself when it holds none.
std::vector<xcb_window_t> windows_in(XConnection& x, std::span<const xcb_window_t> frames);

// The same number for all windows of one program.
std::uint32_t client_of(XConnection& x, xcb_window_t window);

// For each window the process that it belongs to, as the X server knows it: no program can pretend to be
// another one. Asked when it is made, so that more questions can follow before the answer is read.
class ProcessQuestion {
public:
    ProcessQuestion(XConnection& x, std::span<const xcb_window_t> windows);
    std::vector<std::uint32_t> answer(); // once; 0 where it is not known

private:
    XConnection& x_;
    std::vector<xcb_window_t> windows_;
    std::optional<xcb_res_query_client_ids_cookie_t> asked_;
};

struct WindowPlace {
    Rect outer; // on the screen, with its border
    std::int32_t border = 0;
    std::uint8_t depth = 0;
};
std::optional<WindowPlace> place_of_frame(XConnection& x, xcb_window_t frame);

// What is to be seen right below the root window: frames, menus, tool tips.
struct ShownFrame {
    xcb_window_t window = XCB_NONE;
    WindowPlace place;
    bool is_popup = false; // which no window manager looks after
};
std::vector<ShownFrame> shown_frames(XConnection& x); // the lowest first

// Of a program's window, without its frame.
std::optional<Rect> place_on_screen(XConnection& x, xcb_window_t window);

// With its frame, as far as one sees that: at the edges it may only take clicks.
std::optional<Rect> drawn_part(XConnection& x, xcb_window_t window);

// How much of a window's edges is only its shadow: left, right, top, bottom.
struct Shadow {
    std::int32_t left = 0, right = 0, top = 0, bottom = 0;
};
Shadow shadow_of(XConnection& x, xcb_window_t window);
Rect without_shadow(Rect outer, Shadow shadow);

// What may be called the window's place: without its shadow, with it, and with its frame. None when it has
// gone.
std::vector<Rect> outlines_of(XConnection& x, xcb_window_t window);

// Where the open menus, tool tips and their like of the window's program are.
std::vector<Rect> popups_of(XConnection& x, xcb_window_t window);
bool has_open_menu(XConnection& x, xcb_window_t window);
bool has_suggestions(XConnection& x, xcb_window_t window); // below a field
// Whether one of them is a menu that belongs to no menu bar, as after a right click.
bool has_context_menu(XConnection& x, xcb_window_t window);

} // namespace zizo
