#pragma once

#include "platform/geometry.h"

#include <xcb/xcb.h>

#include <array>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <type_traits>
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
    std::string name_of(xcb_atom_t atom) const;

    // A question that is waited for: ask(xcb_query_tree, xcb_query_tree_reply, window).
    template<class Cookie, class Answer, class... Parameters>
    Reply<Answer> ask(Cookie (*question)(xcb_connection_t*, Parameters...),
                      Answer* (*answer)(xcb_connection_t*, Cookie, xcb_generic_error_t**),
                      std::type_identity_t<Parameters>... arguments) const {
        return Reply<Answer>(answer(connection_, question(connection_, arguments...), nullptr));
    }
    Reply<xcb_get_property_reply_t> property(xcb_window_t window, std::string_view name);
    std::vector<std::uint32_t> numbers(xcb_window_t window, std::string_view property);
    xcb_window_t focus() const; // when the server has done all that it was asked before
    Reply<xcb_query_pointer_reply_t> pointer() const;
    bool is_shown(xcb_window_t window) const;
    xcb_window_t owner_of(std::string_view selection);

    template<class Event>
    void send(const Event& event, xcb_window_t window, std::uint32_t to_who_hears = 0) {
        std::array<char, 32> bytes{}; // so much is sent, also of a shorter one
        std::memcpy(bytes.data(), &event, sizeof event);
        xcb_send_event(connection_, 0, window, to_who_hears, bytes.data());
    }
    template<class Event>
    void send_to_window_manager(const Event& event) {
        send(event, root(), XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT);
    }
    void ask_window_manager(xcb_window_t window, std::string_view what, std::array<std::uint32_t, 5> data);

    // Whatever window they go to.
    void hear_all_presses();            // of keys and mouse buttons
    void hear_raw(std::uint32_t kinds); // other events of the input extension

    void put_pointer(Point place); // as the mouse does

    // For a connection that nobody reads events from: the server sends some to everyone.
    void discard_events();

private:
    xcb_connection_t* connection_;
    const xcb_screen_t* screen_ = nullptr;
    std::mutex atoms_lock_;
    std::map<std::string, xcb_atom_t, std::less<>> atoms_;
};

// Values of a property with 32-bit items; none when it is missing or of another kind.
std::vector<std::uint32_t> numbers_of(const Reply<xcb_get_property_reply_t>& property);
std::string_view bytes_of(const Reply<xcb_get_property_reply_t>& property);
std::string from_latin1(std::string_view bytes); // as the old kind of text is

} // namespace zizo
