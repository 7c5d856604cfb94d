#include "desktop/keyboard_loan.h"
#include "support/pretended_desktop.h"
#include "support/test_keyboard.h"
#include "support/test_windows.h"
#include "support/virtual_desktop.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

TEST(KeyboardLoan, leaves_the_keyboard_to_him_who_writes_whatever_the_run_opens_late) {
    VirtualDesktop desktop;
    const auto activity = desktop_user_activity();
    const auto windows = desktop_windows();
    const OtherProgram letter{{.title = "Letter"}}, form{{.title = "Form"}};
    const auto comes_forward = [&](WindowId window) {
        return eventually([&] { return windows->foreground() == window; });
    };
    ASSERT_TRUE(comes_forward(form.window()));
    const auto kept = activity->keep_history();
    const auto has_come_forward = [&](WindowId window) {
        return eventually([&] {
            const DesktopHistory past = activity->history();
            const auto known = past.windows.find(window);
            return known != past.windows.end() && known->second.came_forward.at != DesktopHistory::Time();
        });
    };
    ASSERT_TRUE(windows->activate(letter.window()));
    ASSERT_TRUE(has_come_forward(letter.window()));
    RunWindows run;
    run.own = {{.window = form.window(), .title = "Form", .process = std::uint32_t(getpid())}};
    run.acted_from = std::chrono::steady_clock::now();
    PretendedWindows nobody_types;
    struct Shared : SharedDesktop {
        explicit Shared(UserActivity& activity) : activity(activity) {}
        DesktopHistory history() override { return activity.history(); }
        UserActivity& activity;
    } shared(*activity);
    KeyboardLoan loan(*windows, shared);
    run.users = letter.window();
    loan.take(run, std::make_shared<PretendedKeys>(nobody_types));
    EXPECT_FALSE(loan.end(run, true)) << "he has it already";
    XConnection of_form;
    const WindowId dialog =
        open_window(of_form, {.title = "Export to", .events = XCB_EVENT_MASK_FOCUS_CHANGE});
    const auto has_heard = [&](int change) { // of the keyboard, which it may have for a moment only
        while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(of_form)})
            if ((event->response_type & 0x7f) == change) return true;
        return false;
    };
    ASSERT_TRUE(eventually([&] { return activity->history().windows.contains(dialog); }));
    // The window manager may have left it behind his.
    if (!has_heard(XCB_FOCUS_IN)) (void)windows->activate(dialog);
    EXPECT_TRUE(eventually([&] { return has_heard(XCB_FOCUS_OUT); }));
    EXPECT_TRUE(comes_forward(letter.window()));

    const OtherProgram guard{{.title = "Password"}};
    EXPECT_TRUE(has_come_forward(guard.window()));
    loan.leave_keys_waiting();
    EXPECT_EQ(windows->foreground(), guard.window()) << "another program has asked him";
}

TEST(KeyboardLoan, waits_until_it_is_known_whose_a_late_window_is) {
    static constexpr WindowId letter = 1, form = 2, dialog = 3;
    constexpr std::uint32_t his_program = 10, runs_program = 20;
    struct : PretendedWindows, SharedDesktop {
        std::atomic<bool> is_known = false; // the dialog
        std::atomic<int> looks = 0;

        DesktopWindow describe(WindowId id) override {
            return id != dialog || is_known ? PretendedWindows::describe(id) : DesktopWindow{.id = id};
        }
        DesktopHistory history() override {
            ++looks;
            DesktopHistory past;
            if (is_known) past.windows[dialog];
            return past;
        }
    } desktop;
    desktop.windows = {{.id = letter, .process = his_program},
                       {.id = form, .process = runs_program},
                       {.id = dialog, .process = runs_program}};
    KeyboardLoan loan(desktop, desktop);
    RunWindows run;
    run.own = {{.window = form, .process = runs_program}};
    run.users = letter;
    loan.take(run, std::make_shared<PretendedKeys>(desktop));
    loan.end(run, true);
    ASSERT_TRUE(desktop.activate(dialog));
    const int before = desktop.looks;
    ASSERT_TRUE(eventually([&] { return desktop.looks >= before + 3; }));
    desktop.is_known = true;
    EXPECT_TRUE(eventually([&] { return desktop.foreground() == letter; }));
}

TEST(KeyboardLoan, lets_him_turn_back_to_the_window_that_he_has_come_from) {
    VirtualDesktop desktop;
    const auto activity = desktop_user_activity();
    const auto windows = desktop_windows();
    const auto input = desktop_input(*activity);
    const OtherProgram form{{.title = "Form"}}, notes{{.title = "Notes"}}, letter{{.title = "Letter"}};
    ASSERT_TRUE(eventually([&] { return windows->list().size() == 3; }));
    ASSERT_TRUE(windows->activate(notes.window()));
    ASSERT_TRUE(windows->activate(letter.window()));
    SharedDesktop shared;
    KeyboardLoan loan(*windows, shared);
    RunWindows run;
    run.own = {{.window = form.window(), .process = windows->describe(form.window()).process}};
    run.users = letter.window();
    run.acted_from = std::chrono::steady_clock::now();
    loan.take(run, input->hold_users_keys());
    ASSERT_TRUE(windows->activate(form.window()));
    TestKeyboard keys;
    keys.press({XKB_KEY_x}); // the end of what he writes there
    keys.down(XKB_KEY_Alt_L);
    std::jthread hand([&] {
        system_clock().sleep(100ms);
        keys.press({XKB_KEY_Tab});
        keys.up(XKB_KEY_Alt_L);
    });
    loan.end(run, false);
    hand.join();
    EXPECT_TRUE(eventually([&] { return windows->foreground() == notes.window(); }))
        << windows->describe(windows->foreground()).title;
}

} // namespace
} // namespace zizo
