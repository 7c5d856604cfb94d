#include "platform/global_shortcuts.h"
#include "support/test_keyboard.h"
#include "support/virtual_desktop.h"

#include <gtest/gtest.h>

#include <atomic>

namespace zizo {
namespace {

class AGlobalShortcut : public testing::Test {
protected:
    VirtualDesktop desktop{VirtualDesktop::Manager::none};
    TestKeyboard keys;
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
