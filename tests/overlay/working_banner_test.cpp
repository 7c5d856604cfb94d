/*
 * Checks when the working banner is visible, where it stands, and when the Escape key is grabbed
 * to stop runs. Runs report to the banner by beginning, showing and ending; it combines them with
 * the user's preference, an open question and the use of the microphone. Visibility and the key
 * are separate: a banner can be hidden while Escape is held, and visible while it is not. The
 * preferences reach the banner through the same events object that records what it tells the page,
 * so a test changes a preference and can look at once.
 */
#include "overlay/working_banner.h"
#include "support/eventually.h"
#include "support/pretended_screen.h"
#include "support/pretended_user.h"
#include "support/recorded_shell.h"
#include "support/test_clock.h"
#include "support/test_folder.h"
#include "support/test_home.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

namespace zizo {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Pair;

class OneKey : public GlobalShortcuts {
public:
    // The returned handle owns the grab: its deleter clears the stored callback, so is_held()
    // turns false as soon as the handle is released. While another program has the key, nothing is
    // stored and the caller gets an error.
    Result<Handle> grab(const KeyCombination& combination, std::function<void()> pressed,
                        std::function<bool()>) override {
        EXPECT_EQ(combination.key, "Escape");
        if (taken) return fail("Another program already uses this key combination.");
        pressed_ = std::move(pressed);
        return Handle(this, [this](void*) { pressed_ = {}; });
    }
    bool is_held() const { return bool(pressed_); }
    void press() const {
        if (pressed_) pressed_();
    }

    bool taken = false;

private:
    std::function<void()> pressed_;
};

// The banner listens to the preferences.
class HeardEvents : public RecordedEvents {
public:
    void listen(std::string_view name, std::function<void(std::string_view)> listener) override {
        EXPECT_EQ(name, "window-prefs");
        listener_ = std::move(listener);
    }
    void emit_json(std::string_view name, std::string payload) override {
        // The listener runs before the payload is moved into the record, since it only gets a view
        // of it. It runs within this call, so the banner has reacted by the time a preference
        // setter returns.
        if (name == "window-prefs" && listener_) listener_(payload);
        RecordedEvents::emit_json(name, std::move(payload));
    }

private:
    std::function<void(std::string_view)> listener_;
};

class TheWorkingBanner : public testing::Test {
protected:
    TheWorkingBanner() { windows.windows["shield"].frame = {0, 0, 460, 48}; }
    // Tests leave their registered runs behind; they are taken out here, while the registry and
    // the banner still exist.
    ~TheWorkingBanner() override {
        for (const auto& run : runs.agent_active_runs())
            runs.unregister_run(run);
    }

    bool is_visible() { return windows.windows["shield"].visible; }
    Point place() { return {windows.windows["shield"].frame.x, windows.windows["shield"].frame.y}; }
    void prefer(const std::string& working_banner) {
        ASSERT_TRUE(preferences.set_window_prefs({.working_banner = working_banner}));
    }
    // Leaves out the events of the preferences, so that a test can compare the exact sequence of
    // what the banner itself has told.
    std::vector<std::pair<std::string, std::string>> told() {
        auto events_told = events.told();
        std::erase_if(events_told, [](const auto& event) { return event.first == "window-prefs"; });
        return events_told;
    }

    TestFolder folder;
    HeardEvents events;
    RecordedWindows windows;
    PretendedScreen screen;
    OneKey escape;
    PretendedUser user;
    TestClock clock;
    WindowPreferences preferences{folder.path(), events, windows};
    RunRegistries runs;
    InputLease input{runs, clock};
    WorkingBanner banner{{windows, screen, escape, user}, events, preferences, runs, input};
};

TEST_F(TheWorkingBanner, IsThereFromTheFirstActionToTheEndOfTheLastRun) {
    // Beginning a run shows nothing by default; its first action does. The task is 99 letters and
    // an é, of which the event carries the first 80 characters.
    banner.shield_begin_run("main:1", std::string(99, 'x') + "é");
    EXPECT_FALSE(is_visible() || escape.is_held());

    banner.shield_show("main:1");
    // Showing the same run again is harmless and is not told a second time.
    banner.shield_show("main:1");
    EXPECT_TRUE(is_visible() && escape.is_held());
    EXPECT_THAT(told(), ElementsAre(Pair("shield-show",
                                         R"({"source":"main:1","task":")" + std::string(80, 'x') + "\"}")));

    EXPECT_EQ(windows.shapes["shield"].size(), 1u) << "its margin may be black";

    // This run was never begun, yet it counts from its first action. The banner and the key
    // therefore outlast the end of main:1 and go with the end of browser:7.
    banner.shield_show("browser:7");
    banner.shield_end_run("main:1");
    EXPECT_TRUE(is_visible() && escape.is_held());
    banner.shield_end_run("browser:7");
    EXPECT_FALSE(is_visible() || escape.is_held());
}

TEST_F(TheWorkingBanner, IsTheUsersChoiceButEscapeAlwaysStopsARun) {
    prefer("never");
    const auto stop = runs.register_active_run("main:1");
    banner.shield_begin_run("main:1", "Book a table");
    banner.shield_show("main:1");
    EXPECT_FALSE(is_visible());
    // The key reaches the run although the banner is hidden: "never" applies to the banner alone.
    escape.press();
    EXPECT_TRUE(stop.stop_requested());
    banner.shield_end_run("main:1");
    EXPECT_FALSE(escape.is_held());

    prefer("always");
    banner.shield_begin_run("main:2", "Book a table");
    EXPECT_TRUE(is_visible());
}

TEST_F(TheWorkingBanner, FollowsTheUsersChoiceAlsoWhileARunIsAtWork) {
    banner.shield_begin_run("main:1", "Read a page");
    // With "always" the banner appears for a run that has only begun. Escape is left to the user
    // until a run acts.
    prefer("always");
    EXPECT_TRUE(is_visible());
    EXPECT_FALSE(escape.is_held()) << "it uses neither mouse nor keyboard";
    prefer("auto");
    EXPECT_FALSE(is_visible() || escape.is_held());

    banner.shield_show("main:1");
    // Now that the run has acted, hiding the banner must not release the key, and going back to
    // "auto" brings the banner back without another action.
    prefer("never");
    EXPECT_FALSE(is_visible());
    EXPECT_TRUE(escape.is_held());
    prefer("auto");
    EXPECT_TRUE(is_visible());

    windows.hide("shield"); // by the key in it
    // A preference call that has nothing to do with the banner must not bring back one that the
    // user has put away.
    preferences.stealth_set(false);
    EXPECT_FALSE(is_visible());
}

TEST_F(TheWorkingBanner, PromisesEscapeOnlyWhereItIsHeard) {
    TestHome home;
    home.set("XDG_SESSION_TYPE", "wayland");
    banner.shield_show("main:1");
    EXPECT_THAT(told(), Contains(Pair("shield-escape", "false")));
    banner.shield_end_run("main:1");

    home.set("XDG_SESSION_TYPE", "x11");
    banner.shield_show("main:2");
    EXPECT_THAT(told(), Contains(Pair("shield-escape", "true")));
    banner.shield_end_run("main:2");

    escape.taken = true;
    banner.shield_show("main:3");
    // The Wayland part has already left a "false" in the record, so a search would prove nothing.
    // The entry before the last one belongs to this show.
    EXPECT_EQ(told().at(told().size() - 2), (std::pair<std::string, std::string>("shield-escape", "false")));
}

TEST_F(TheWorkingBanner, LetsEscapeStopTheRunThatActsAndElseAllThatHave) {
    const auto acting = runs.register_active_run("main:1"), acted = runs.register_active_run("main:2"),
               reading = runs.register_active_run("main:3");
    banner.shield_show("main:1");
    banner.shield_show("main:2");
    banner.shield_begin_run("main:3", "Read a page");
    {
        // While main:1 holds the input, Escape stops that run alone. The hold ends with this
        // block.
        const auto hold = input.try_acquire_input("main:1");
        escape.press();
    }
    EXPECT_TRUE(acting.stop_requested());
    EXPECT_FALSE(acted.stop_requested());

    // Moves on the clock that the lease reads, so that main:1 no longer counts as acting. The next
    // press goes to all runs that have acted, and main:1 is still among them, which is why the
    // last event says 2 and not 1.
    clock.advance(5s);
    escape.press();
    EXPECT_TRUE(acted.stop_requested());
    EXPECT_FALSE(reading.stop_requested()) << "the key was for the user's own editor";
    EXPECT_THAT(told(), ElementsAre(Pair("shield-show", R"({"source":"main:1","task":""})"),
                                    Pair("shield-show", R"({"source":"main:2","task":""})"),
                                    Pair("shield-stopping", "1"), Pair("shield-stopping", "2")));
}

TEST_F(TheWorkingBanner, AsksWhateverIsChosenForItAndGoesWithTheAnswer) {
    prefer("never");
    banner.shield_begin_run("main:1", "Read a page");
    // A question needs an answer, so it shows the banner even under "never". It does not take
    // Escape, and the page is told so.
    banner.show_question(true);
    EXPECT_TRUE(is_visible());
    EXPECT_FALSE(escape.is_held());
    EXPECT_THAT(told(), ElementsAre(Pair("shield-escape", "false"))) << "the question stays in it";
    banner.show_question(false);
    EXPECT_FALSE(is_visible());

    // The microphone also shows the banner despite "never". Its claim and that of the question are
    // kept apart, so the end of the question leaves the banner up, whichever of the two came
    // first; the second half tries the other order.
    banner.shield_show_microphone("main:1");
    banner.show_question(true);
    banner.show_question(false);
    EXPECT_TRUE(is_visible());

    banner.shield_end_run("main:1");
    EXPECT_FALSE(is_visible());
    banner.shield_begin_run("main:2", "Listen");
    banner.show_question(true);
    banner.shield_show_microphone("main:2");
    banner.show_question(false);
    EXPECT_TRUE(is_visible()) << "it has come for more than the question";
}

TEST_F(TheWorkingBanner, StandsWhereTheUserWantsItAsLongAsThereIsAMonitor) {
    banner.shield_show("main:1");
    // Centred on a monitor that begins at x = -640 and is 640 wide: -640 + 180 / 2 = -550, eight
    // pixels from the top.
    EXPECT_EQ(place(), (Point{-640 + (640 - 460) / 2, 8})); // where the mouse is

    preferences.banner_dragged({100, 300});
    banner.shield_show("main:2");
    EXPECT_EQ(place(), (Point{100, 300}));
    banner.shield_end_run("main:2");
    // A second WindowPreferences on the same folder knows the place, so it was saved and not just
    // remembered.
    EXPECT_EQ(WindowPreferences(folder.path(), events, windows).banner_position(), (Point{100, 300}));

    // No monitor reaches down to y = 5000, so the banner returns to its usual place instead of
    // standing out of sight.
    preferences.banner_dragged({100, 5000});
    banner.shield_show("main:3");
    EXPECT_EQ(place(), (Point{-550, 8}));
}

TEST_F(TheWorkingBanner, IsPlacedAndCutForTheMonitorThatItGoesTo) {
    windows.monitor_scale = 1.25; // it comes from one without a scale
    banner.shield_show("main:1");
    // The size is scaled before centring: 460 * 1.25 = 575, and 65 / 2 is cut to 32, which gives x
    // = -608. The distance from the top grows from 8 to 10.
    EXPECT_EQ(place(), (Point{-640 + (640 - 575) / 2, 10}));
    // Of the scaled 575 by 60 pixels, the shape leaves out 6 at either side, 4 above and 3 below.
    EXPECT_EQ(windows.shapes["shield"].at(0).box, (Rect{6, 4, 563, 53}));
}

TEST_F(TheWorkingBanner, AgreesWithTheRunsHoweverManyComeAndGoAtOnce) {
    {
        // Eight threads go through 200 rounds each, every one with its own run. The jthreads join
        // when the vector is destroyed at the end of the block, so the check after it sees the
        // final state.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i) {
            threads.emplace_back([this, id = "main:" + std::to_string(i)] {
                for (int round = 0; round < 200; ++round) {
                    banner.shield_begin_run(id, "work");
                    banner.shield_show(id);
                    banner.shield_end_run(id);
                }
            });
        }
    }
    EXPECT_FALSE(is_visible() || escape.is_held());
    escape.taken = true; // by another program: the banner still has its button
    banner.shield_show("main:1");
    EXPECT_TRUE(is_visible());
}

} // namespace
} // namespace zizo
