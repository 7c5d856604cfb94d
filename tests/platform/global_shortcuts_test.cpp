#include "platform/global_shortcuts.h"
#include "support/virtual_desktop.h"

#include <gtest/gtest.h>
#include <xcb/xcb_keysyms.h>
#include <xcb/xtest.h>
#include <xkbcommon/xkbcommon-keysyms.h>

#include <atomic>

namespace zizo {
namespace {

// The user at the keyboard.
class Keys {
public:
    void down(xcb_keysym_t symbol) { send(XCB_KEY_PRESS, symbol); }
    void up(xcb_keysym_t symbol) { send(XCB_KEY_RELEASE, symbol); }
    void press(std::initializer_list<xcb_keysym_t> symbols) {
        for (const auto symbol : symbols)
            down(symbol);
        for (auto symbol = symbols.end(); symbol != symbols.begin();)
            up(*--symbol);
    }

private:
    void send(std::uint8_t type, xcb_keysym_t symbol) {
        auto* symbols = xcb_key_symbols_alloc(x_);
        const Reply<xcb_keycode_t> code(xcb_key_symbols_get_keycode(symbols, symbol));
        xcb_key_symbols_free(symbols);
        ASSERT_TRUE(code);
        xcb_test_fake_input(x_, type, *code, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
        Reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus_reply(x_, xcb_get_input_focus(x_), nullptr));
    }

    XConnection x_;
};

class AGlobalShortcut : public testing::Test {
protected:
    VirtualDesktop desktop{VirtualDesktop::Manager::none};
    Keys keys;
    std::unique_ptr<GlobalShortcuts> shortcuts = desktop_shortcuts();
    std::atomic<int> presses = 0;
    GlobalShortcuts::Handle grab(const KeyCombination& combination) {
        auto grabbed = shortcuts->grab(combination, [this] { ++presses; });
        EXPECT_TRUE(grabbed);
        return grabbed ? *grabbed : nullptr;
    }
};

constexpr KeyCombination control_shift_q{.control = true, .shift = true, .key = "Q"};

TEST_F(AGlobalShortcut, ActsOnceAPressWhateverLockIsOn) {
    const auto held = grab(control_shift_q);
    int expected = 0;
    for (const auto lock : {XKB_KEY_NoSymbol, XKB_KEY_Caps_Lock, XKB_KEY_Num_Lock}) {
        if (lock) keys.press({xcb_keysym_t(lock)});
        keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q});
        ++expected;
        EXPECT_TRUE(eventually([&] { return presses == expected; }));
    }
    keys.press({XKB_KEY_Control_L, XKB_KEY_q});
    keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_Alt_L, XKB_KEY_q});
    keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q});
    EXPECT_TRUE(eventually([&] { return presses == expected + 1; }));
}

// A held key repeats 25 times a second after 660 ms.
TEST_F(AGlobalShortcut, DoesNotRepeatWhileItIsHeld) {
    const auto held = grab(control_shift_q);
    keys.down(XKB_KEY_Control_L);
    keys.down(XKB_KEY_Shift_L);
    keys.down(XKB_KEY_q);
    std::this_thread::sleep_for(1000ms);
    keys.up(XKB_KEY_q);
    keys.down(XKB_KEY_q);
    EXPECT_TRUE(eventually([&] { return presses == 2; })) << presses;
}

TEST_F(AGlobalShortcut, BelongsToOneProgram) {
    const auto other_program = desktop_shortcuts();
    auto held = grab(control_shift_q);
    const auto refused = other_program->grab(control_shift_q, [] {});
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().sentence, "Another program already uses this key combination.");
    EXPECT_TRUE(other_program->grab({.control = true, .key = "Space"}, [] {}));

    held = nullptr;
    EXPECT_TRUE(other_program->grab(control_shift_q, [] {}));
}

TEST_F(AGlobalShortcut, FollowsTheKeyboardLayout) {
    const auto held = grab(control_shift_q);
    ASSERT_TRUE(run_process({.arguments = {"setxkbmap", "fr"}}));
    EXPECT_TRUE(eventually([&] {
        keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q});
        return presses > 0;
    }));
}

// As the Pilot bar does, which takes the arrow keys when it is shown.
TEST_F(AGlobalShortcut, MayTakeAndGiveBackOthers) {
    GlobalShortcuts::Handle arrow;
    const auto held = shortcuts->grab(control_shift_q, [&] {
        arrow = arrow ? nullptr : grab({.control = true, .alt = true, .key = "Left"});
        ++presses;
    });
    keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q});
    ASSERT_TRUE(eventually([&] { return presses == 1; }));
    keys.press({XKB_KEY_Control_L, XKB_KEY_Alt_L, XKB_KEY_Left});
    ASSERT_TRUE(eventually([&] { return presses == 2; }));
    keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q});
    ASSERT_TRUE(eventually([&] { return presses == 3; }));
    EXPECT_FALSE(arrow);
}

TEST(GlobalShortcutsWithoutADesktop, SaySo) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    setenv("DISPLAY", ":59999", 1);
    EXPECT_FALSE(desktop_shortcuts()->grab(control_shift_q, [] {}));
}

} // namespace
} // namespace zizo
