// The window's focus and the owner of PRIMARY, heard on one connection, so in the order in which they change.
#include "platform/linux/x11/selection_watch.h"

#include "platform/linux/x11/window_tree.h"

#include <xcb/xfixes.h>

namespace zizo {

SelectionWatch::SelectionWatch(xcb_window_t window) : window_(window) {
    if (!x_.has(xcb_xfixes_id)) return;
    x_.ask(xcb_xfixes_query_version, xcb_xfixes_query_version_reply, 2, 0);
    selection_event_ = xcb_get_extension_data(x_, &xcb_xfixes_id)->first_event + XCB_XFIXES_SELECTION_NOTIFY;
    const std::uint32_t focus = XCB_EVENT_MASK_FOCUS_CHANGE;
    xcb_change_window_attributes(x_, window_, XCB_CW_EVENT_MASK, &focus);
    xcb_xfixes_select_selection_input(x_, x_.root(), XCB_ATOM_PRIMARY,
                                      XCB_XFIXES_SELECTION_EVENT_MASK_SET_SELECTION_OWNER);
    xcb_flush(x_);
}

bool SelectionWatch::has_selected() {
    if (!x_.works()) return false;
    while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) {
        const std::uint8_t type = event->response_type & 0x7f;
        if (type == XCB_FOCUS_IN) {
            const auto mode = reinterpret_cast<const xcb_focus_in_event_t&>(*event).mode;
            has_keyboard_ |= mode == XCB_NOTIFY_MODE_NORMAL || mode == XCB_NOTIFY_MODE_WHILE_GRABBED;
        } else if (type == selection_event_ && selection_event_ != 0) {
            const auto owner = reinterpret_cast<const xcb_xfixes_selection_notify_event_t&>(*event).owner;
            has_selected_ |= has_keyboard_ && client_of(x_, owner) == client_of(x_, window_);
        }
    }
    return has_selected_;
}

} // namespace zizo
