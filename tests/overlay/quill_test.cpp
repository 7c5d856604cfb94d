/*
 * Runs a quill against pretended windows, clipboard and keys. A shortcut press copies the
 * selection of the foreground window on a worker and tells the result as an event; quill_apply
 * later returns to that window and pastes the changed text. After a capture from window 1, the
 * later tests turn to window 2 or close window 1 to see where the text goes. Captures end on
 * another thread, so a test waits for the event before it looks.
 */
#include "overlay/quill.h"
#include "support/eventually.h"
#include "support/pretended_desktop.h"
#include "support/pretended_focus.h"
#include "support/pretended_screen.h"
#include "support/pretended_user.h"
#include "support/recorded_shell.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

namespace zizo {
namespace {

// An editor that answers every key by copying its selection.
class QuillOverAnEditor : public testing::Test {
protected:
    QuillOverAnEditor() {
        windows.windows = {{.id = 1, .title = "Letter", .program = "gedit"}, {.id = 2, .program = "kate"}};
        own_windows.windows["quill"].frame = {0, 0, 460, 540};
        // Notes the clipboard before overwriting it. When a key pastes, the noted entry is
        // therefore the text that was given back; when it copies, the new content plays the
        // selection.
        input.pressed = [this] {
            on_clipboard.push_back(clipboard.text().value());
            (void)clipboard.set_text("one\r\ntwo");
        };
    }
    // Waits for the jobs while all members still exist. The quill and the keyboard are declared
    // after the workers and so are destroyed before them; a job still running could reach them
    // then.
    ~QuillOverAnEditor() override { workers.finish(20s); }

    // Good for the first capture of a test only: the events are not cleared, so a later call would
    // find the old one and return at once.
    bool captures() {
        quill.quill_shortcut_pressed();
        return eventually([&] { return !events.told().empty(); });
    }

    PretendedWindows windows;
    PretendedScreen screen;
    PretendedClipboard clipboard;
    PretendedFocus focus;
    NotedInput input;
    PretendedUser user;
    RecordedWindows own_windows;
    RecordedEvents events;
    std::vector<std::string> on_clipboard; // at each key
    Workers workers;
    Keyboard keyboard{input, clipboard, windows, focus, workers};
    ApplicationWindow application{windows};
    Quill quill{
        {own_windows, windows, screen, input, keyboard, clipboard, user}, application, events, workers};
};

TEST_F(QuillOverAnEditor, ShowsEachCaptureOnceAndInsideTheCursorsMonitor) {
    std::promise<void> pressed_again;
    // Holds the first capture at its key until both presses are made. A std::function needs a
    // callable that can be copied, hence the shared future.
    input.pressed = [copy = input.pressed, again = pressed_again.get_future().share()] {
        again.wait();
        copy();
    };
    quill.quill_shortcut_pressed();
    quill.quill_shortcut_pressed();
    pressed_again.set_value();
    ASSERT_TRUE(eventually([&] { return !events.told().empty(); }));
    // A second event might come late, so the count is taken only when the workers are done.
    ASSERT_TRUE(workers.finish(20s));

    ASSERT_EQ(events.told().size(), 1u);
    EXPECT_EQ(events.told()[0].second,
              R"({"text":"one\ntwo","scope":"selection","app":"Letter","error":null})");
    // The right edge is at -468 + 460 = -8, eight pixels left of x = 0, and the top keeps the same
    // distance.
    EXPECT_EQ(own_windows.windows["quill"].frame, (Rect{-468, 8, 460, 540}));
    // Asking clears the mark, so a second question is answered with no.
    EXPECT_TRUE(quill.quill_pending());
    EXPECT_FALSE(quill.quill_pending());
}

TEST_F(QuillOverAnEditor, GivesTheTextBackWhereItCameFromWithItsLineEnds) {
    ASSERT_TRUE(captures());
    ASSERT_TRUE(windows.activate(2));
    application.remember_foreground_window();
    ASSERT_TRUE(quill.quill_apply("One\ntwo\r\n", {}, {}));
    EXPECT_EQ(windows.foreground(), 1u);
    // The lone \n has become \r\n as in the captured text, while the \r\n already there has not
    // been doubled.
    EXPECT_EQ(on_clipboard.back(), "One\r\ntwo\r\n");
    EXPECT_FALSE(own_windows.windows["quill"].visible);
}

TEST_F(QuillOverAnEditor, PressesNothingInAnotherWindowAndComesBack) {
    ASSERT_TRUE(captures());
    const auto keys_before = input.done.size();
    ASSERT_TRUE(windows.activate(2));
    windows.refuses_focus = true;
    EXPECT_EQ(quill.quill_apply("", {}, {}).error().sentence, "Nothing to apply.");
    EXPECT_EQ(quill.quill_apply("One", {}, {}).error().sentence,
              "Couldn't switch back to your app - click into it and try again.");
    EXPECT_EQ(input.done.size(), keys_before);
    EXPECT_TRUE(own_windows.windows["quill"].visible);
}

TEST_F(QuillOverAnEditor, KeepsToTheProgramOfItsTextAlsoAfterAPressElsewhere) {
    ASSERT_TRUE(captures());
    quill.quill_hide();
    ASSERT_TRUE(windows.activate(2));
    // An empty clipboard plays a window without a selection. This failed capture must not replace
    // window 1 as the target.
    const auto copy = std::exchange(input.pressed, [this] { (void)clipboard.set_text(""); });
    quill.quill_shortcut_pressed();
    ASSERT_TRUE(eventually([&] { return events.told().size() == 2; }));
    ASSERT_THAT(events.told()[1].second, testing::HasSubstr("No text found"));
    input.pressed = copy;
    ASSERT_TRUE(quill.quill_apply("One\ntwo", {}, {}));
    EXPECT_EQ(windows.foreground(), 1u);
}

TEST_F(QuillOverAnEditor, GoesNowhereElseWhenTheProgramHasClosedUntilTheUserClicksThere) {
    ASSERT_TRUE(captures());
    ASSERT_TRUE(windows.activate(2));
    application.remember_foreground_window();
    std::erase_if(windows.windows, [](const DesktopWindow& window) { return window.id == 1; });
    // Tried twice because the first refusal must not forget the closed target and let the second
    // attempt fall through to window 2.
    for (const char* attempt : {"first", "second"})
        EXPECT_EQ(quill.quill_apply("One", {}, {}).error().sentence,
                  "Click into the app you want to change first, then try again.")
            << attempt;
}

} // namespace
} // namespace zizo
