/*
 * Grabs key combinations on a virtual X desktop without a window manager, presses keys there and
 * counts who receives them. The fixture's grab() registers a callback that raises `presses`, and
 * the handle it returns holds the combination until it is dropped. KeysInAWindow has the keyboard
 * as another program would, and counts the key presses that get through to it. Both counts change
 * some time after the keys are pressed, so the tests wait for the expected number instead of
 * reading it once.
 */
#include "platform/global_shortcuts.h"
#include "platform/input.h"
#include "platform/user_activity.h"
#include "support/test_keyboard.h"
#include "support/virtual_desktop.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace zizo {
namespace {

class AGlobalShortcut : public testing::Test {
protected:
    // Comes first, since the keyboard and the shortcuts below need its display when they are made.
    VirtualDesktop desktop{VirtualDesktop::Manager::none};
    TestKeyboard keys;
    std::unique_ptr<GlobalShortcuts> shortcuts = desktop_shortcuts();
    // Atomic, so that a callback may raise it while the test is reading it.
    std::atomic<int> presses = 0;
    // A refusal fails the test and gives an empty handle, so the caller never touches a result
    // without a value. The callback keeps a pointer to the fixture, so a handle must not outlive
    // it.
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
    // The first round presses no lock, as XKB_KEY_NoSymbol is 0. The locks are not turned off
    // again, so the third round has both of them on.
    for (const auto lock : {XKB_KEY_NoSymbol, XKB_KEY_Caps_Lock, XKB_KEY_Num_Lock}) {
        if (lock) keys.press({xcb_keysym_t(lock)});
        keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q});
        ++expected;
        EXPECT_TRUE(eventually([&] { return presses == expected; }));
    }
    // One modifier too few, then one too many; neither may count. The right combination comes
    // last, and the three together raise the count only from 3 to 4.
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
    // Leaves 340 ms after the delay, in which the server sends about eight repeats. None of them
    // may count, but the new press after letting go must, which makes two.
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
    // One refusal doesn't spoil the object: it can still take another combination.
    EXPECT_TRUE(other_program->grab({.control = true, .key = "Space"}, [] {}));

    // Dropping the handle frees the combination, and the other program can have it at once.
    held = nullptr;
    EXPECT_TRUE(other_program->grab(control_shift_q, [] {}));
}

TEST_F(AGlobalShortcut, FollowsTheKeyboardLayout) {
    const auto held = grab(control_shift_q);
    ASSERT_TRUE(run_process({.arguments = {"setxkbmap", "fr"}}));
    // The new layout is noticed a little later than it is set, so the keys are pressed anew in
    // each try. How many of the presses count is therefore open.
    EXPECT_TRUE(eventually([&] {
        keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q});
        return presses > 0;
    }));
}

// On a German keyboard that is the key right of the 0.
TEST_F(AGlobalShortcut, MayBePressedWithTheAltGrThatItsSignNeeds) {
    constexpr xcb_keycode_t sharp_s = 20;
    ASSERT_TRUE(run_process({.arguments = {"setxkbmap", "de"}}));
    // Both grabs raise the same counter, so a Q that counted by mistake would show as one too
    // many.
    const auto held = grab({.control = true, .shift = true, .key = "\\"}), letter = grab(control_shift_q);
    for (const bool with_alt_gr : {true, false}) {
        keys.down(XKB_KEY_Control_L);
        keys.down(XKB_KEY_Shift_L);
        if (with_alt_gr) keys.down(XKB_KEY_ISO_Level3_Shift);
        keys.press_key(sharp_s);
        // AltGr may be down for a sign that needs it, but not for a letter that doesn't: this Q
        // must leave the count at 1.
        if (with_alt_gr) keys.press({XKB_KEY_q});
        if (with_alt_gr) keys.up(XKB_KEY_ISO_Level3_Shift);
        keys.up(XKB_KEY_Shift_L);
        keys.up(XKB_KEY_Control_L);
        EXPECT_TRUE(eventually([&] { return presses == (with_alt_gr ? 1 : 2); })) << presses;
    }
}

// Where nobody has a Latin letter, the key that has it elsewhere.
TEST_F(AGlobalShortcut, IsThereUnderALayoutWithoutLatinLetters) {
    // Pressed by its number, since under a Russian or Greek layout alone no key has the sign G.
    constexpr xcb_keycode_t g = 42;
    for (const char* layout : {"ru", "gr", "us"}) {
        ASSERT_TRUE(run_process({.arguments = {"setxkbmap", layout}}));
        presses = 0;
        // Grabbed anew under each layout; the handle of the round before is gone by then.
        const auto held = grab({.control = true, .alt = true, .key = "G"});
        keys.down(XKB_KEY_Control_L);
        keys.down(XKB_KEY_Alt_L);
        keys.press_key(g);
        EXPECT_TRUE(eventually([&] { return presses == 1; })) << layout;
        keys.up(XKB_KEY_Alt_L);
        keys.up(XKB_KEY_Control_L);
    }
}

// As the Pilot bar does, which takes the arrow keys when it is shown.
TEST_F(AGlobalShortcut, MayTakeAndGiveBackOthers) {
    // Declared before `held`, whose callback uses it, and so destroyed after it.
    GlobalShortcuts::Handle arrow;
    const auto held = shortcuts->grab(control_shift_q, [&] {
        // The callback itself calls grab() and drops a handle, so neither may wait for the
        // callback to end. The first press takes Ctrl+Alt+Left, and the next press of the same
        // combination gives it back.
        arrow = arrow ? nullptr : grab({.control = true, .alt = true, .key = "Left"});
        // Counted last, so that `arrow` has already changed when the test sees the new number.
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

// The window of another program, which has the keyboard.
class KeysInAWindow {
public:
    KeysInAWindow() {
        const auto window = xcb_generate_id(x_);
        const std::uint32_t events = XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_FOCUS_CHANGE;
        xcb_create_window(x_, XCB_COPY_FROM_PARENT, window, x_.root(), 0, 0, 10, 10, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &events);
        // Without a window manager the window is mapped at once. The server refuses the focus to a
        // window that can't be seen, so this has to come before the next request.
        xcb_map_window(x_, window);
        xcb_set_input_focus(x_, XCB_INPUT_FOCUS_PARENT, window, XCB_CURRENT_TIME);
        // The answer comes only after the server has dealt with the requests before it, so the
        // window has the keyboard when the constructor returns.
        Reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus_reply(x_, xcb_get_input_focus(x_), nullptr));
        window_ = window;
    }
    // Takes the whole keyboard, as an open menu does. As long as one client has it, the server
    // starts no grab that another client has on a single key.
    void open_menu() {
        const auto asked =
            xcb_grab_keyboard(x_, true, window_, XCB_CURRENT_TIME, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
        const Reply<xcb_grab_keyboard_reply_t> got(xcb_grab_keyboard_reply(x_, asked, nullptr));
        ASSERT_TRUE(got && got->status == XCB_GRAB_STATUS_SUCCESS);
    }
    // Takes what has arrived without waiting for more, and adds it to the totals since the window
    // was opened. The mask removes the bit that marks events sent by another client.
    int count() {
        while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) {
            count_ += (event->response_type & 0x7f) == XCB_KEY_PRESS;
            losses_ += (event->response_type & 0x7f) == XCB_FOCUS_OUT;
        }
        return count_;
    }
    int losses() const { return losses_; } // of the keyboard, until then

private:
    XConnection x_;
    xcb_window_t window_;
    int count_ = 0, losses_ = 0;
};

TEST_F(AGlobalShortcut, LeavesTheKeysThatWePressOurselvesToTheOtherPrograms) {
    KeysInAWindow window;
    const auto activity = desktop_user_activity();
    const auto ours = desktop_input(*activity, shortcuts.get());
    const Key escape = *key_named("escape");
    // The last function is asked whether an Escape is our own. Such a press goes on to the window
    // and isn't counted; the user's is counted and kept from the window.
    auto held = shortcuts->grab(
        {.key = "Escape"}, [this] { ++presses; }, [&] { return activity->take_own_escape(); });
    ASSERT_TRUE(held);

    ASSERT_TRUE(ours->press(std::span(&escape, 1)));
    // The same key again, this time as the character for Escape in a text.
    ASSERT_TRUE(ours->type_text("\x1b"));
    EXPECT_TRUE(eventually([&] { return window.count() == 2; })) << window.count();
    EXPECT_EQ(presses, 0);
    EXPECT_EQ(window.losses(), 0) << "at which GTK 3 closes its lists";

    std::this_thread::sleep_for(5ms); // the server tells presses of the same millisecond apart by nothing
    keys.press({XKB_KEY_Escape});     // the user's, right after
    EXPECT_TRUE(eventually([&] { return presses == 1; }));
    keys.press({XKB_KEY_a});
    EXPECT_TRUE(eventually([&] { return window.count() == 3; })) << window.count();

    // Escape with Ctrl is not the combination that was grabbed, so the window gets both keys and
    // goes from 3 to 5. The Q that follows belongs to `next` and shows that the Escape before it
    // has been dealt with.
    std::atomic<bool> heard_next = false;
    const auto next = shortcuts->grab({.control = true, .key = "Q"}, [&] { heard_next = true; });
    keys.down(XKB_KEY_Control_L);
    keys.press({XKB_KEY_Escape});
    keys.press({XKB_KEY_q});
    EXPECT_TRUE(eventually([&] { return heard_next && window.count() == 5; })) << window.count();
    keys.up(XKB_KEY_Control_L);
    EXPECT_EQ(presses, 1);

    // While the menu has the keyboard, our own Escape still reaches only the window. The user's
    // reaches both: the shortcut counts it, and the window gets it to close the menu.
    window.open_menu();
    ASSERT_TRUE(ours->press(std::span(&escape, 1)));
    EXPECT_TRUE(eventually([&] { return window.count() == 6; })) << window.count();
    EXPECT_EQ(presses, 1);
    keys.press({XKB_KEY_Escape}); // closes the menu as well
    EXPECT_TRUE(eventually([&] { return presses == 2 && window.count() == 7; })) << window.count();

    held->reset();
    keys.press({XKB_KEY_Escape});
    EXPECT_TRUE(eventually([&] { return window.count() == 8; })) << window.count();
    EXPECT_EQ(presses, 2);
}

// The server tells nobody else that Shift goes up while one of our combinations is down.
TEST_F(AGlobalShortcut, KnowsWhichModifiersAreHeldAfterAnother) {
    const auto other = grab(control_shift_q);
    std::atomic<int> stops = 0;
    // This one takes no press for our own, so each Escape that is recognised counts.
    const auto escape = shortcuts->grab({.key = "Escape"}, [&] { ++stops; }, [] { return false; });
    for (const auto key : {XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q})
        keys.down(key);
    // Shift and Ctrl go up while Q is still down. If either were still believed to be held, the
    // Escape below would not match a shortcut without modifiers, and `stops` would stay 0.
    for (const auto key : {XKB_KEY_Shift_L, XKB_KEY_Control_L, XKB_KEY_q})
        keys.up(key);
    keys.press({XKB_KEY_Escape});
    EXPECT_TRUE(eventually([&] { return stops == 1; }));
}

TEST_F(AGlobalShortcut, IsTheOtherProgramsWhenWePressIt) {
    KeysInAWindow window;
    const auto activity = desktop_user_activity();
    const auto ours = desktop_input(*activity, shortcuts.get());
    const auto held = grab(control_shift_q);
    // All three presses reach the window, Q included, although we hold the combination ourselves.
    ASSERT_TRUE(ours->press(std::array{*key_named("ctrl"), *key_named("shift"), *key_named("q")}));
    EXPECT_TRUE(eventually([&] { return window.count() == 3; })) << window.count();

    keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q}); // the user
    // Of the user's three presses the window gets only Ctrl and Shift, which makes 5, and the
    // shortcut gets the Q.
    EXPECT_TRUE(eventually([&] { return presses == 1 && window.count() == 5; })) << window.count();
}

TEST_F(AGlobalShortcut, MayWaitWithAllThatComesAfterItButNeverForLong) {
    KeysInAWindow window;
    const auto activity = desktop_user_activity();
    const auto ours = desktop_input(*activity, shortcuts.get());
    // In the first round the keys are let go by us, in the second by the passing of time.
    for (const bool is_let_go : {true, false}) {
        auto held = ours->hold_users_keys_from(std::span(&control_shift_q, 1));
        const int before = window.count();
        // Counts from the start of the round, as the window's total goes on from one round to the
        // next.
        const auto is_at = [&](int count) {
            return eventually([&] { return window.count() == before + count; });
        };
        keys.press({XKB_KEY_a});
        EXPECT_TRUE(is_at(1)) << "what comes before it doesn't wait";
        const auto pressed = std::chrono::steady_clock::now();
        keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q});
        keys.press({XKB_KEY_a});
        // Ctrl and Shift pass, while the Q and the A after it wait. Both follow when the wait
        // ends, which makes 5.
        ASSERT_TRUE(is_at(3));
        if (is_let_go) held.reset();
        EXPECT_TRUE(is_at(5)) << window.count();
        // Less time than the limit may have passed only if we let the keys go ourselves.
        EXPECT_EQ(std::chrono::steady_clock::now() - pressed < keys_may_wait, is_let_go);
        // In the second round `held` still exists here, and yet the same combination now passes
        // without waiting.
        keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q});
        EXPECT_TRUE(is_at(8)) << "only the first one has to";
    }
}

TEST(GlobalShortcutsWithoutADesktop, SaySo) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    setenv("DISPLAY", ":59999", 1);
    // The shortcuts can be made without a server; it is grab() that reports the failure.
    EXPECT_FALSE(desktop_shortcuts()->grab(control_shift_q, [] {}));
}

} // namespace
} // namespace zizo
