/*
 * Checks when the main window gives up its place on top of other windows. A test scripts changes
 * to a pretended desktop, lets WindowOrder::keep work through them and then reads what was
 * recorded for the program's own windows. Whether the window steps back depends on who caused the
 * change, which is told from the user's idle time and the input lease, and on how much it would
 * hide. The last tests cover the small windows, which have to stay above the main one and clear of
 * each other.
 */
#include "overlay/window_order.h"
#include "support/pretended_desktop.h"
#include "support/pretended_screen.h"
#include "support/pretended_user.h"
#include "support/recorded_shell.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

// Every other program's window is 1000 pixels wide and high.
class TheMainWindow : public testing::Test {
protected:
    TheMainWindow() {
        own.windows["main"] = {.visible = true, .frame = {0, 0, 1000, 600}, .id = main.id};
        windows.windows = {main, letter};
    }

    // Whether it still stands on top after this.
    bool stays_when(std::function<void()> change) {
        // One change for each run of keep. The on_top mark is not reset here, so after a false
        // answer a test has to show the main window again before it can expect true.
        windows.changes = {std::move(change)};
        WindowOrder({own, windows, user, screen}, input).keep({});
        return own.windows["main"].on_top;
    }
    // The list runs from front to back: inserting at the beginning opens a window in front, while
    // push_back opens one behind the others.
    void open(const DesktopWindow& window) { windows.windows.insert(windows.windows.begin(), window); }
    void turn_to_letter() { ASSERT_TRUE(windows.activate(letter.id)); }

    const DesktopWindow main{.id = 1, .title = "Main", .ours = true}, letter{.id = 2, .title = "Letter"};
    RecordedWindows own;
    PretendedWindows windows;
    PretendedUser user;
    PretendedScreen screen;
    RunRegistries runs;
    InputLease input{runs};
};

TEST_F(TheMainWindow, StepsBackFromAWindowThatItHidesWhenTheUserTurnsToIt) {
    EXPECT_FALSE(stays_when([&] { turn_to_letter(); }));
    own.show("main", OwnWindows::Activate::no);
    EXPECT_TRUE(stays_when([] {})) << "it has been asked for again";
}

TEST_F(TheMainWindow, StepsBackFromOneThatIsClickedThoughItHasTheKeyboardAlready) {
    // Letter gets the keyboard before keep starts, so no change of foreground window gives the
    // click away; only windows.clicked does.
    turn_to_letter();
    user.idle = 0ms;
    const auto click = [&](const DesktopWindow& window) { return [&] { windows.clicked = window.id; }; };
    EXPECT_TRUE(stays_when(click(main)));
    EXPECT_FALSE(stays_when(click(letter)));
    own.show("main", OwnWindows::Activate::no);
    // With no idle time known and the lease held, the same click counts as the agent's and moves
    // nothing.
    user.idle.reset();
    const auto at_work = input.try_acquire_input("main:1");
    EXPECT_TRUE(stays_when(click(letter))) << "by the agent";
}

TEST_F(TheMainWindow, StaysWhenTheMenuThatAskedForItGivesTheKeyboardBack) {
    turn_to_letter();
    own.windows["main"].on_top = false;
    user.idle = 100ms;
    const auto open_menu = [&] { open({.id = 3, .title = "Menu", .ours = true}); };
    const auto choose_in_it = [&] {
        own.show("main", OwnWindows::Activate::yes);
        std::erase_if(windows.windows, [](const DesktopWindow& window) { return window.id == 3; });
    };
    // Both steps belong to one run, so that keep sees the menu come and go. Its closing must not
    // pass for the user turning to Letter, though he was active 100 ms ago.
    windows.changes = {open_menu, choose_in_it};
    WindowOrder({own, windows, user, screen}, input).keep({});
    EXPECT_TRUE(own.windows["main"].on_top);
}

TEST_F(TheMainWindow, StepsBackFromOneThatAProgramOpens) {
    turn_to_letter();
    // The new window is at the back of the list, hidden by the main one, and that alone makes the
    // main window step back.
    EXPECT_FALSE(stays_when([&] { windows.windows.push_back({.id = 3, .title = "Opened behind"}); }));
}

TEST_F(TheMainWindow, StaysOnTopOfWhatCanBeSeenAndOfWhatIsNoWindowToTheUser) {
    EXPECT_TRUE(stays_when([&] { open({.id = 3, .title = "Panel", .part_of_desktop = true}); }));
    // At 400 pixels instead of 600 the main window leaves enough of Letter in sight to stay on
    // top. The dialog owned by Letter makes it step back even at this height.
    own.windows["main"].frame.height = 400;
    EXPECT_TRUE(stays_when([&] { turn_to_letter(); }));
    EXPECT_FALSE(stays_when([&] { open({.id = 3, .title = "Save as", .owner = letter.id}); }))
        << "its buttons may be hidden";
}

TEST_F(TheMainWindow, GivesTheKeyboardAwayOnlyWhenNobodyTypesInIt) {
    const auto open_behind = [&] { windows.windows.push_back({.id = 3, .title = "Opened behind"}); };
    // Input 200 ms ago counts as typing, so the main window keeps both its place and the keyboard.
    // After 10 s without input it gives up both, and window 3 becomes the foreground.
    user.idle = 200ms;
    EXPECT_TRUE(stays_when(open_behind));
    EXPECT_EQ(windows.foreground(), main.id);
    // Takes window 3 away again, so that the second run sees it open anew.
    windows.windows.pop_back();
    user.idle = 10s;
    EXPECT_FALSE(stays_when(open_behind));
    EXPECT_EQ(windows.foreground(), 3u);
}

TEST_F(TheMainWindow, StaysWhateverTheAgentTurnsTo) {
    // The lease has to stay in a named variable, as it is held only as long as that lives. Recent
    // input by the user outweighs it in the last check.
    const auto at_work = input.try_acquire_input("main:1");
    EXPECT_TRUE(stays_when([&] { turn_to_letter(); }));
    EXPECT_TRUE(stays_when([&] { open({.id = 3, .title = "Opened by the agent"}); }));
    user.idle = 20ms; // he has clicked there himself
    EXPECT_FALSE(stays_when([&] { turn_to_letter(); }));
}

TEST_F(TheMainWindow, KnowsWhetherItWouldHideWhatTheUserWorksIn) {
    const WindowOrder order({own, windows, user, screen}, input);
    // The main window is itself the one in use here, so there is nothing for it to hide.
    EXPECT_FALSE(order.would_hide_the_window_in_use()) << "he works in it";
    turn_to_letter();
    EXPECT_TRUE(order.would_hide_the_window_in_use());
    own.windows["main"].frame.height = 400;
    EXPECT_FALSE(order.would_hide_the_window_in_use());
}

TEST_F(TheMainWindow, StaysBelowTheSmallOnes) {
    own.windows["shield"] = {.visible = true, .id = 3};
    // Clears the record first, so each result holds only what this order of windows caused. The
    // answer of stays_when is not needed.
    const auto lowered_when = [&](const std::vector<DesktopWindow>& order) {
        own.lowered.clear();
        stays_when([&] { windows.windows = order; });
        return own.lowered;
    };
    const DesktopWindow banner{.id = 3, .ours = true};
    EXPECT_EQ(lowered_when({banner, main, letter}), std::vector<std::string>());
    // With the banner at the back, it is the main window that gets lowered. Once the banner is not
    // visible, its place in the list no longer matters.
    EXPECT_EQ(lowered_when({main, letter, banner}), std::vector<std::string>{"main"});
    own.windows["shield"].visible = false;
    EXPECT_EQ(lowered_when({main, letter, banner}), std::vector<std::string>());
}

TEST_F(TheMainWindow, IsJoinedByABannerAndABarThatLeaveEachOtherInSight) {
    own.windows["shield"] = {.visible = true, .id = 3};
    own.windows["copilot"] = {.visible = true, .id = 4};
    struct {
        Rect banner, bar;
        // The expected y of the bar. In the first case it goes right below the banner, 32 + 48 =
        // 80. In the second the banner ends at 588 and the bar would reach 648, so it goes above
        // instead, 540 - 60 = 480.
        std::int32_t goes_to;
    } const cases[] = {
        {{170, 32, 460, 48}, {60, 32, 680, 300}, 80},   // both where they begin, below a panel
        {{170, 540, 460, 48}, {60, 530, 680, 60}, 480}, // there is no room below
        {{170, 200, 460, 48}, {60, 32, 680, 300}, 0},   // the bar's head is in sight
    };
    for (const auto& [banner, bar, goes_to] : cases) {
        // An empty frame makes a bar that was not moved show up as y = 0, which the third case
        // expects. Where the windows really stand comes from windows.places.
        own.windows["copilot"].frame = {};
        windows.places = {{3, banner}, {4, bar}};
        stays_when([] {});
        EXPECT_EQ(own.windows["copilot"].frame.y, goes_to) << banner.y;
    }
}

} // namespace
} // namespace zizo
