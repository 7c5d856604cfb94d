#pragma once

#include "platform/linux/x11/x_connection.h"

#include <gtest/gtest.h>
#include <xcb/xcb_keysyms.h>
#include <xcb/xtest.h>
#include <xkbcommon/xkbcommon-keysyms.h>

#include <initializer_list>

namespace zizo {

// The user at the keyboard.
class TestKeyboard {
public:
    void down(xcb_keysym_t symbol) { send(XCB_KEY_PRESS, symbol); }
    void up(xcb_keysym_t symbol) { send(XCB_KEY_RELEASE, symbol); }
    void press(std::initializer_list<xcb_keysym_t> symbols) {
        for (const auto symbol : symbols)
            down(symbol);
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
        const Reply<xcb_keycode_t> code(xcb_key_symbols_get_keycode(symbols, symbol));
        xcb_key_symbols_free(symbols);
        ASSERT_TRUE(code);
        send_key(type, *code);
    }

    void send_key(std::uint8_t type, xcb_keycode_t code) {
        xcb_test_fake_input(x_, type, code, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
        Reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus_reply(x_, xcb_get_input_focus(x_), nullptr));
    }

    XConnection x_;
};

} // namespace zizo
