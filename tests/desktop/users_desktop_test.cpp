/*
 * Checks when the user counts as resting and when as writing to us, which decides whether a run
 * may use his mouse and keyboard. The tests set the state of a pretended user and move a test
 * clock, so no real time passes.
 */
#include "desktop/users_desktop.h"
#include "support/pretended_desktop.h"
#include "support/pretended_focus.h"
#include "support/pretended_screen.h"
#include "support/pretended_user.h"
#include "support/test_clock.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

class TheUsersDesktop : public testing::Test {
protected:
    TestClock clock;
    PretendedUser user;
    NotedInput input;
    PretendedClipboard clipboard;
    PretendedFocus focus;
    PretendedScreen screen;
    PretendedWindows windows;
    PretendedControls controls;
    NoFileManagers file_managers;
    // From here on each member works on those above it, so the order must stay.
    ScreenCapture capture{screen, windows};
    ScreenContext context{screen, windows, controls, file_managers, capture};
    Workers workers;
    Keyboard keyboard{input, clipboard, windows, focus, workers};
    UsersDesktop desktop{{user, input, keyboard, focus, context, workers}, clock};
};

TEST_F(TheUsersDesktop, HasAUserWhoRestsWhenHeHasLetGoOfTheMouse) {
    EXPECT_TRUE(desktop.has_user_rested(600ms));
    user.idle.reset(); // the last input was our own
    EXPECT_TRUE(desktop.has_user_rested(600ms));
    // The idle time is unknown now, so the moment of his last own press has to decide. It counts
    // as rest once the full 600 ms have passed.
    user.past.user_pressed = clock.steady_now(); // between two of ours
    EXPECT_FALSE(desktop.has_user_rested(600ms));
    clock.advance(600ms);
    EXPECT_TRUE(desktop.has_user_rested(600ms));
    // A known idle time counts again, and 500 ms are too few.
    user.idle = 500ms;
    EXPECT_FALSE(desktop.has_user_rested(600ms));
    user.idle = 1min;
    user.holds_button = true; // he rests in the middle of a line that he draws
    EXPECT_FALSE(desktop.has_user_rested(600ms));
}

TEST_F(TheUsersDesktop, HasAUserWhoWritesWhileWeDoSoForHim) {
    // He counts as writing for as long as this handle is held.
    auto writing = desktop.write_for_user();
    EXPECT_TRUE(desktop.is_user_writing_to_us());
    writing.reset();
    EXPECT_FALSE(desktop.is_user_writing_to_us());
}

TEST_F(TheUsersDesktop, HasAUserWhoWritesToUsUntilHeHasSentItOrLeftItAlone) {
    // Unsent text counts for less than a minute after it was noted: after 50 s he still writes,
    // after 10 s more he doesn't. Sending it ends this at once.
    for (const bool is_sent : {true, false}) {
        desktop.note_unsent_text("main", true);
        clock.advance(50s);
        EXPECT_TRUE(desktop.is_user_writing_to_us());
        if (is_sent)
            desktop.note_unsent_text("main", false);
        else
            clock.advance(10s);
        EXPECT_FALSE(desktop.is_user_writing_to_us());
    }
}

} // namespace
} // namespace zizo
