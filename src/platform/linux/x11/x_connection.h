#pragma once

#include "platform/geometry.h"

#include <xcb/xcb.h>

#include <cstdint>
#include <cstdlib>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// What XCB returns is freed by its receiver.
struct FreeReply {
    void operator()(void* reply) const { std::free(reply); }
};
template<class T>
using Reply = std::unique_ptr<T, FreeReply>;

// A connection to the X server of this session. Any thread may ask on it; each waits only for its own answer.
// Without a server, or when it has left, every question stays unanswered (a null reply) and nothing else
// happens.
//
// Ask with the plain request functions, never the "_unchecked" ones: a window may close at any moment, and
// then the error comes back with the reply instead of piling up among the events.
class XConnection {
public:
    XConnection();
    ~XConnection();
    XConnection(const XConnection&) = delete;
    XConnection& operator=(const XConnection&) = delete;

    operator xcb_connection_t*() const { return connection_; }
    bool works() const { return xcb_connection_has_error(connection_) == 0; }
    xcb_window_t root() const { return screen_ ? screen_->root : XCB_NONE; }
    const xcb_screen_t* screen() const { return screen_; } // null without a server
    bool has(xcb_extension_t& extension) const;

    xcb_atom_t atom(std::string_view name);

    // Of keys and mouse buttons, as events of the input extension, whatever window they go to.
    void hear_all_presses();
    void hear_all_clicks(); // of the mouse buttons alone

    void put_pointer(Point place); // as the mouse does

    // For a connection that nobody reads events from: the server sends some to everyone.
    void discard_events();

private:
    void hear_raw(std::uint32_t events);

    xcb_connection_t* connection_;
    const xcb_screen_t* screen_ = nullptr;
    std::mutex atoms_lock_;
    std::map<std::string, xcb_atom_t, std::less<>> atoms_;
};

// Values of a property with 32-bit items; none when it is missing or of another kind.
std::vector<std::uint32_t> numbers_of(const Reply<xcb_get_property_reply_t>& property);
std::string_view bytes_of(const Reply<xcb_get_property_reply_t>& property);

} // namespace zizo
