/*
 * Plays key strokes into the X server through its XTEST extension, over a connection of its own.
 * Symbols are looked up in the server's keyboard mapping and sent as key codes. For a user who is
 * here the constructor looks up the server's own keyboard, and the events are sent as that
 * device's; otherwise they are plain core events.
 */
#pragma once

#include "platform/linux/x11/x_connection.h"

#include <gtest/gtest.h>
#include <xcb/xcb_keysyms.h>
#include <xcb/xinput.h>
#include <xcb/xtest.h>
#include <xkbcommon/xkbcommon-keysyms.h>

#include <initializer_list>

namespace zizo {

// The user at the keyboard, which is another one than that of our own keys, or from afar, where it is the
// same.
class TestKeyboard {
public:
    enum class User { here, afar };
    explicit TestKeyboard(User user = User::afar) {
        if (user == User::afar) return;
        // An XInput 2 client tells the server which version it speaks before it uses the rest of
        // the extension.
        const Reply<xcb_input_xi_query_version_reply_t> version(
            xcb_input_xi_query_version_reply(x_, xcb_input_xi_query_version(x_, 2, 0), nullptr));
        const Reply<xcb_input_xi_query_device_reply_t> devices(xcb_input_xi_query_device_reply(
            x_, xcb_input_xi_query_device(x_, XCB_INPUT_DEVICE_ALL), nullptr));
        for (auto all = xcb_input_xi_query_device_infos_iterator(devices.get()); all.rem;
             xcb_input_xi_device_info_next(&all)) {
            const std::string_view name(xcb_input_xi_device_info_name(all.data), all.data->name_len);
            if (name == "Xvfb keyboard") device_ = std::uint8_t(all.data->deviceid);
        }
        EXPECT_NE(device_, 0);
        // The server hands out the event numbers of its extensions, so the device's key press is
        // this base plus a fixed offset.
        events_ = xcb_get_extension_data(x_, &xcb_input_id)->first_event;
    }

    void down(xcb_keysym_t symbol) { send(XCB_KEY_PRESS, symbol); }
    void up(xcb_keysym_t symbol) { send(XCB_KEY_RELEASE, symbol); }
    void press(std::initializer_list<xcb_keysym_t> symbols) {
        for (const auto symbol : symbols)
            down(symbol);
        // Released in reverse: Ctrl, Alt, Left go down in that order and come up as Left, Alt,
        // Ctrl.
        for (auto symbol = symbols.end(); symbol != symbols.begin();)
            up(*--symbol);
    }

    void press_key(xcb_keycode_t code) { // whatever is written on it
        send_key(XCB_KEY_PRESS, code);
        send_key(XCB_KEY_RELEASE, code);
    }

private:
    void send(std::uint8_t type, xcb_keysym_t symbol) {
        auto* symbols = xcb_key_symbols_alloc(x_);
        // Gives the codes that carry the symbol at any shift level, and the first is used. A
        // capital letter therefore only finds its key; Shift has to be pressed separately.
        const Reply<xcb_keycode_t> code(xcb_key_symbols_get_keycode(symbols, symbol));
        xcb_key_symbols_free(symbols);
        ASSERT_TRUE(code);
        send_key(type, *code);
    }

    void send_key(std::uint8_t type, xcb_keycode_t code) {
        const int on_device =
            type == XCB_KEY_PRESS ? XCB_INPUT_DEVICE_KEY_PRESS : XCB_INPUT_DEVICE_KEY_RELEASE;
        xcb_test_fake_input(x_, device_ == 0 ? type : std::uint8_t(events_ + on_device), code,
                            XCB_CURRENT_TIME, XCB_NONE, 0, 0, device_);
        // Nobody needs the answer. Waiting for it sends off what is buffered and makes sure that
        // the server has handled the key before the test goes on.
        Reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus_reply(x_, xcb_get_input_focus(x_), nullptr));
    }

    XConnection x_;
    std::uint8_t device_ = 0, events_ = 0;
};

} // namespace zizo
