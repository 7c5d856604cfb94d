// A connection to the X server, through XCB.
#include "platform/linux/x11/x_connection.h"

#include "base/text.h"

#include <xcb/xinput.h>
#include <xcb/xtest.h>

#include <algorithm>

namespace zizo {

namespace {

// libXau puts the name of its file together in one buffer for all threads.
xcb_connection_t* connect_in_turn(int& preferred_screen) {
    static std::mutex lock;
    const std::lock_guard held(lock);
    return xcb_connect(nullptr, &preferred_screen);
}

} // namespace

XConnection::XConnection() {
    int preferred_screen = 0;
    connection_ = connect_in_turn(preferred_screen);
    if (!works()) return;
    auto screens = xcb_setup_roots_iterator(xcb_get_setup(connection_));
    for (; preferred_screen > 0 && screens.rem > 1; --preferred_screen)
        xcb_screen_next(&screens);
    screen_ = screens.data;
}

XConnection::~XConnection() { xcb_disconnect(connection_); }

bool XConnection::has(xcb_extension_t& extension) const {
    const auto* data = xcb_get_extension_data(connection_, &extension);
    return data && data->present;
}

xcb_atom_t XConnection::atom(std::string_view name) {
    std::lock_guard lock(atoms_lock_);
    if (auto known = atoms_.find(name); known != atoms_.end()) return known->second;
    const auto reply = ask(xcb_intern_atom, xcb_intern_atom_reply, 0, name.size(), name.data());
    if (!reply) return XCB_ATOM_NONE;
    return atoms_.emplace(name, reply->atom).first->second;
}

std::string XConnection::name_of(xcb_atom_t atom) const {
    const auto name = ask(xcb_get_atom_name, xcb_get_atom_name_reply, atom);
    return name ? std::string(xcb_get_atom_name_name(name.get()), name->name_len) : "";
}

Reply<xcb_get_property_reply_t> XConnection::property(xcb_window_t window, std::string_view name) {
    constexpr std::uint32_t most = 16 * 1024; // of 32 bits each
    return ask(xcb_get_property, xcb_get_property_reply, 0, window, atom(name), XCB_ATOM_ANY, 0, most);
}

std::vector<std::uint32_t> XConnection::numbers(xcb_window_t window, std::string_view name) {
    return numbers_of(property(window, name));
}

xcb_window_t XConnection::focus() const {
    const auto reply = ask(xcb_get_input_focus, xcb_get_input_focus_reply);
    return reply ? reply->focus : XCB_NONE;
}

Reply<xcb_query_pointer_reply_t> XConnection::pointer() const {
    return ask(xcb_query_pointer, xcb_query_pointer_reply, root());
}

bool XConnection::is_shown(xcb_window_t window) const {
    const auto reply = ask(xcb_get_window_attributes, xcb_get_window_attributes_reply, window);
    return reply && reply->map_state == XCB_MAP_STATE_VIEWABLE;
}

xcb_window_t XConnection::owner_of(std::string_view selection) {
    const auto reply = ask(xcb_get_selection_owner, xcb_get_selection_owner_reply, atom(selection));
    return reply ? reply->owner : XCB_NONE;
}

void XConnection::ask_window_manager(xcb_window_t window, std::string_view what,
                                     std::array<std::uint32_t, 5> data) {
    xcb_client_message_event_t message{
        .response_type = XCB_CLIENT_MESSAGE, .format = 32, .window = window, .type = atom(what)};
    std::ranges::copy(data, message.data.data32);
    send_to_window_manager(message);
    xcb_flush(connection_);
}

void XConnection::hear_all_presses() {
    hear_raw(XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_PRESS);
}

void XConnection::put_pointer(Point place) {
    xcb_test_fake_input(connection_, XCB_MOTION_NOTIFY, 0, XCB_CURRENT_TIME, root(), std::int16_t(place.x),
                        std::int16_t(place.y), 0);
}

void XConnection::hear_raw(std::uint32_t events) {
    if (!has(xcb_input_id)) return;
    xcb_discard_reply(connection_, xcb_input_xi_query_version(connection_, 2, 2).sequence);
    const struct {
        xcb_input_event_mask_t head{XCB_INPUT_DEVICE_ALL_MASTER, 1};
        std::uint32_t events;
    } asked{.events = events};
    xcb_input_xi_select_events(connection_, root(), 1, &asked.head);
}

void XConnection::discard_events() {
    while (Reply<xcb_generic_event_t> event{xcb_poll_for_event(connection_)}) {
    }
}

std::vector<std::uint32_t> numbers_of(const Reply<xcb_get_property_reply_t>& property) {
    if (!property || property->format != 32) return {};
    const auto* first = static_cast<const std::uint32_t*>(xcb_get_property_value(property.get()));
    return {first, first + property->value_len};
}

std::string_view bytes_of(const Reply<xcb_get_property_reply_t>& property) {
    if (!property || property->format != 8) return {};
    return {static_cast<const char*>(xcb_get_property_value(property.get())), property->value_len};
}

std::string from_latin1(std::string_view bytes) {
    std::string text;
    for (const char byte : bytes)
        append_character(text, static_cast<unsigned char>(byte));
    return text;
}

} // namespace zizo
