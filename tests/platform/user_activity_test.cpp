/*
 * Fakes input on a virtual X desktop and checks what the activity object reports: how long ago the
 * user acted, which window he pressed, typed or clicked in, and when windows opened or came
 * forward. Events sent over a test's own X connection stand for the user's, unless they are noted
 * as our own. History is kept while the result of keep_history lives and is read as snapshots;
 * events arrive in their own time, so many checks wait with eventually. Some tests add
 * hold_users_keys, under which the user's keys and clicks wait until they are handed on.
 */
#include "platform/input.h"
#include "platform/user_activity.h"
#include "support/test_keyboard.h"
#include "support/test_windows.h"
#include "support/virtual_desktop.h"

#include <xcb/xtest.h>
#include <xkbcommon/xkbcommon-keysyms.h>

namespace zizo {
namespace {

void move_pointer(XConnection& x, std::int16_t to) {
    xcb_test_fake_input(x, XCB_MOTION_NOTIFY, 0, XCB_CURRENT_TIME, x.root(), to, to, 0);
    // Asking for the focus is a round trip: its reply comes only after the server has handled the
    // requests sent before it on this connection, so the motion is no longer on its way when this
    // returns.
    Reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr));
}

// Sends press and release as a pair, so that no button stays down for the next step. It ends with
// the same round trip as move_pointer.
void press_button(XConnection& x, std::uint8_t button = 1) {
    for (const auto change : {XCB_BUTTON_PRESS, XCB_BUTTON_RELEASE})
        xcb_test_fake_input(x, change, button, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
    Reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr));
}

TEST(UserActivity, tells_the_users_input_from_our_own) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    auto activity = desktop_user_activity();
    XConnection x;
    EXPECT_EQ(activity->since_own_input(), Milliseconds::max());
    // An empty answer compares as less than any duration, so this goes on waiting while the last
    // input cannot be told. After 400 ms of quiet the motion below is the only recent input.
    ASSERT_TRUE(eventually([&] { return activity->since_user_input() > 400ms; }));

    move_pointer(x, 10);
    activity->note_own_input();
    // Empty is not zero: the last input lies so close to our own that nobody can say whose it was.
    EXPECT_FALSE(activity->since_user_input());

    // What comes well after our own last event is the user's.
    ASSERT_TRUE(eventually([&] { return activity->since_own_input() > 300ms; }));
    move_pointer(x, 20);
    const auto since = activity->since_user_input();
    ASSERT_TRUE(since);
    EXPECT_LT(*since, activity->since_own_input());
}

TEST(UserActivity, knows_a_button_that_is_held) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    const auto activity = desktop_user_activity();
    XConnection x;
    for (const auto change : {XCB_BUTTON_PRESS, XCB_BUTTON_RELEASE}) {
        xcb_test_fake_input(x, change, 1, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
        xcb_flush(x);
        // One expectation serves both rounds: held after the press, no longer held after the
        // release.
        EXPECT_TRUE(eventually([&] { return activity->is_button_held() == (change == XCB_BUTTON_PRESS); }));
    }
}

TEST(UserActivity, keeps_where_the_user_pressed_and_what_opened) {
    VirtualDesktop desktop;
    const auto activity = desktop_user_activity();
    const OtherProgram letter{{.title = "Letter"}};
    const auto windows = desktop_windows();
    ASSERT_TRUE(eventually([&] { return windows->foreground() == letter.window(); }));
    const auto kept = activity->keep_history();
    // The connection lives in the lambda and stays open from one call to the next.
    const auto press_key = [x = std::make_unique<XConnection>()] {
        for (const auto change : {XCB_KEY_PRESS, XCB_KEY_RELEASE})
            xcb_test_fake_input(*x, change, 38, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
        xcb_flush(*x);
    };
    const auto has_opened = [&](WindowId window) {
        return eventually([&] { return activity->history().windows.contains(window); });
    };
    const OtherProgram diary{{.title = "Diary"}};
    ASSERT_TRUE(has_opened(diary.window()));
    ASSERT_TRUE(eventually([&] { return windows->foreground() == diary.window(); }));
    press_key();
    // A default Time means that it has not happened, so leaving that value shows that the key has
    // arrived in the history.
    ASSERT_TRUE(eventually([&] { return activity->history().user_pressed != DesktopHistory::Time(); }));
    const DesktopHistory pressed = activity->history();
    EXPECT_EQ(pressed.user_pressed_in(diary.window()), pressed.user_pressed);
    EXPECT_EQ(pressed.user_pressed_in(letter.window()), DesktopHistory::Time());
    EXPECT_EQ(pressed.windows.at(letter.window()).opened.at, DesktopHistory::Time()) << "it was there before";
    EXPECT_GT(pressed.windows.at(diary.window()).opened.at, DesktopHistory::Time());

    // Noted before the key goes out, so that it is already ours when it is reported. Film opens
    // after this key, yet its user_before still names the user's earlier press in Diary.
    activity->note_own_press(true);
    press_key();
    const OtherProgram film{{.title = "Film"}};
    ASSERT_TRUE(has_opened(film.window()));
    EXPECT_EQ(activity->history().windows.at(film.window()).opened.user_before, pressed.user_pressed)
        << "the last key was ours";
}

// The test is the window manager here.
TEST(UserActivity, hears_that_a_window_has_come_forward_also_where_it_is_listed_only_later) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    const auto activity = desktop_user_activity();
    const auto kept = activity->keep_history();
    XConnection x;
    // Nothing here creates a window of this number. It is only written into properties of the root
    // window, where a window manager announces the active window and the list of windows.
    const xcb_window_t form = 42;
    const auto say = [&](const char* what) {
        xcb_change_property(x, XCB_PROP_MODE_REPLACE, x.root(), x.atom(what), XCB_ATOM_WINDOW, 32, 1, &form);
    };
    say("_NET_ACTIVE_WINDOW");
    // The press is sent after the active window and awaited before the list is written, so that
    // the two announcements lie clearly apart.
    press_button(x);
    EXPECT_TRUE(eventually([&] { return activity->history().user_pressed != DesktopHistory::Time(); }));
    say("_NET_CLIENT_LIST");
    // Changing a property only queues the request. press_button sends the first one with its round
    // trip, but this one would stay in the buffer while the test waits.
    xcb_flush(x);
    EXPECT_TRUE(
        eventually([&] { return activity->history().of(form).came_forward.at != DesktopHistory::Time(); }));
}

// He is about to click in his letter when a run's form comes up over it.
TEST(UserActivity, takes_a_click_in_what_has_just_come_up_also_for_one_in_what_he_saw_there) {
    VirtualDesktop desktop;
    const auto activity = desktop_user_activity();
    const auto windows = desktop_windows();
    const OtherProgram diary{{.title = "Diary"}}, form{{.title = "Form", .place = {100, 100, 700, 300}}},
        letter{{.title = "Letter"}};
    const auto kept = activity->keep_history();
    XConnection x;
    // Both points lie within Form, so Form gets the click in either round.
    for (const Point place : {Point{250, 250}, Point{650, 250}}) { // the letter lies only at the first
        ASSERT_TRUE(windows->activate(letter.window()));
        ASSERT_TRUE(eventually([&] { return windows->foreground() == letter.window(); }));
        system_clock().sleep(300ms); // he looks at it
        ASSERT_TRUE(windows->activate(form.window()));
        // Taken anew in each round, because the click of the first round is already in the history
        // when the second one begins.
        const auto before = activity->history().user_pressed;
        x.put_pointer(place);
        press_button(x);
        EXPECT_TRUE(eventually([&] { return activity->history().user_pressed > before; }));
        const DesktopHistory now = activity->history();
        EXPECT_GT(now.user_clicked_in(form.window()), before);
        // At x = 250 the one click counts for Form and for Letter, so Letter's time equals the
        // last press. At x = 650 Letter was not under the pointer and the times have to differ.
        // Diary, which the loop never brings forward, gets neither click.
        EXPECT_EQ(now.user_clicked_in(letter.window()) == now.user_pressed, place.x == 250);
        EXPECT_EQ(now.user_clicked_in(diary.window()), DesktopHistory::Time());
    }
}

TEST(UserActivity, keeps_keys_that_had_to_wait_where_they_came) {
    VirtualDesktop desktop;
    const auto activity = desktop_user_activity();
    const auto input = desktop_input(*activity);
    const OtherProgram letter{{.title = "Letter"}}, form{{.title = "Form"}};
    const auto windows = desktop_windows();
    const auto kept = activity->keep_history();
    for (const auto where : {TestKeyboard::User::here, TestKeyboard::User::afar}) {
        TestKeyboard user(where);
        ASSERT_TRUE(windows->activate(form.window()));
        const auto keys = input->hold_users_keys();
        EXPECT_EQ(keys->have_waited(), 0ms);
        user.press({XKB_KEY_a});
        // have_waited is 0 while nothing waits and rises above it once a key does. It becomes the
        // largest value for what must not wait, such as a click or Escape in the tests below.
        EXPECT_TRUE(eventually([&] { return keys->have_waited() > 0ms; }));
        const auto before = std::chrono::steady_clock::now();
        ASSERT_TRUE(windows->activate(letter.window()));
        keys->hand_on();
        // The key was pressed with Form in front but handed on with Letter there. It counts for
        // Letter, with a time later than the one taken after the press, and Form keeps the
        // default.
        EXPECT_TRUE(eventually([&] { return activity->history().user_typed_in(letter.window()) > before; }));
        EXPECT_EQ(activity->history().user_typed_in(form.window()), DesktopHistory::Time());
    }
}

TEST(UserActivity, keeps_a_click_for_the_window_that_comes_back_to_the_front) {
    VirtualDesktop desktop;
    const auto activity = desktop_user_activity();
    const auto input = desktop_input(*activity);
    const OtherProgram letter{{.title = "Letter"}}, form{{.title = "Form"}};
    const auto windows = desktop_windows();
    const auto kept = activity->keep_history();
    ASSERT_TRUE(eventually([&] { return windows->foreground() == form.window(); }));
    const auto keys = input->hold_users_keys();
    ASSERT_TRUE(input->move_pointer({250, 250}));
    XConnection x;
    ASSERT_TRUE(input->click(MouseButton::left, 2)) << "ours has to wait for nobody";
    EXPECT_EQ(keys->have_waited(), 0ms);
    press_button(x);
    EXPECT_TRUE(eventually([&] { return keys->have_waited() == Milliseconds::max(); }));
    EXPECT_FALSE(input->click(MouseButton::left, 1)) << "it would go to the letter, too";
    // The waiting click already counts as a press, before a window gets it. So Letter's coming
    // forward is put down to the user, and only after hand_on does the test ask which window was
    // clicked.
    const auto clicked = activity->history().user_pressed;
    EXPECT_NE(clicked, DesktopHistory::Time());
    ASSERT_TRUE(windows->activate(letter.window()));
    EXPECT_TRUE(eventually([&] {
        return activity->history().of(letter.window()).came_forward.user_before == clicked;
    })) << "it would be taken for the doing of whoever acts meanwhile";
    keys->hand_on();
    const auto clicked_in = [&](const OtherProgram& program) {
        return activity->history().user_clicked_in(program.window());
    };
    EXPECT_TRUE(eventually([&] { return clicked_in(letter) != DesktopHistory::Time(); }));
    EXPECT_EQ(clicked_in(form), DesktopHistory::Time());
    // The release has to be handed on along with the press, or the button would count as held from
    // here on.
    EXPECT_TRUE(eventually([&] { return !activity->is_button_held(); }));

    const auto held_again = input->hold_users_keys();
    ASSERT_TRUE(windows->activate(form.window()));
    press_button(x);
    // A key that joins the waiting click turns this false again, so it tells whether the click may
    // be handed on without losing sight of keys behind it.
    EXPECT_TRUE(eventually([&] { return held_again->is_only_a_click(); }));
    TestKeyboard().press({XKB_KEY_a});
    EXPECT_TRUE(eventually([&] { return !held_again->is_only_a_click(); }));
    held_again->hand_on_click();
    // Handing on the click leaves the key behind: the wait falls from the largest value to that of
    // the key, which is still above 0.
    EXPECT_TRUE(eventually([&] { return held_again->have_waited() != Milliseconds::max(); }));
    EXPECT_GT(held_again->have_waited(), 0ms) << "the letter waits until he is where he has clicked";

    constexpr std::uint8_t wheel_up = 4;
    press_button(x, wheel_up);
    // The key from above has not been handed on here, so neither a waiting key nor a turn of the
    // wheel makes our click fail.
    EXPECT_TRUE(input->click(MouseButton::left, 1)) << "the wheel waits for no window";
}

TEST(UserActivity, hears_of_a_click_that_only_closes_an_open_menu) {
    VirtualDesktop desktop;
    const auto activity = desktop_user_activity();
    const auto input = desktop_input(*activity);
    const OtherProgram letter{{.title = "Letter"}};
    const auto windows = desktop_windows();
    const auto kept = activity->keep_history();
    ASSERT_TRUE(eventually([&] { return windows->foreground() == letter.window(); }));
    const auto keys = input->hold_users_keys();
    XConnection menu;
    // While this grab lasts, button events are reported to the menu's connection instead of to
    // Letter, as with an open menu. The connection has to stay open, since the server ends a grab
    // when its client goes.
    const Reply<xcb_grab_pointer_reply_t> grabbed(xcb_grab_pointer_reply(
        menu,
        xcb_grab_pointer(menu, false, menu.root(), XCB_EVENT_MASK_BUTTON_PRESS, XCB_GRAB_MODE_ASYNC,
                         XCB_GRAB_MODE_ASYNC, XCB_NONE, XCB_NONE, XCB_CURRENT_TIME),
        nullptr));
    ASSERT_TRUE(grabbed && grabbed->status == XCB_GRAB_STATUS_SUCCESS);
    XConnection x;
    x.put_pointer({250, 250});
    press_button(x);
    EXPECT_TRUE(eventually(
        [&] { return activity->history().user_clicked_in(letter.window()) != DesktopHistory::Time(); }));
}

TEST(UserActivity, lets_no_key_wait_for_long_that_stops_a_run_or_comes_before_a_click) {
    VirtualDesktop desktop;
    const auto activity = desktop_user_activity();
    const auto input = desktop_input(*activity);
    const auto can_wait = [&](const std::shared_ptr<UsersKeys>& keys) {
        // True costs the full second, in which the largest value must not show up; false comes
        // back as soon as it does.
        return !eventually([&] { return keys->have_waited() == Milliseconds::max(); }, 1s);
    };
    {
        // This hold ends with the block, so the Escape it has met plays no part in the one below.
        const auto keys = input->hold_users_keys();
        TestKeyboard().press({XKB_KEY_Escape});
        EXPECT_FALSE(can_wait(keys));
    }
    const auto keys = input->hold_users_keys();
    TestKeyboard().press({XKB_KEY_a});
    ASSERT_TRUE(eventually([&] { return keys->have_waited() > 0ms; }));
    ASSERT_TRUE(input->move_pointer({300, 200}));
    EXPECT_TRUE(can_wait(keys)) << "that was us";
    XConnection x;
    // Unlike the move through the input object, this one counts as the user's. A click may follow
    // it, and the key has to arrive before that.
    move_pointer(x, 100);
    EXPECT_FALSE(can_wait(keys));
}

TEST(UserActivity, cannot_be_told_without_a_desktop) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    // With no display to open, the object is still made and answers with the largest value.
    // Callers see a user who has long been away, not an empty answer.
    setenv("DISPLAY", ":59999", 1);
    EXPECT_EQ(desktop_user_activity()->since_user_input(), Milliseconds::max());
}

} // namespace
} // namespace zizo
