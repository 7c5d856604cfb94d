/*
 * Drives a Lens over pretended windows, screen, user and program, and reads the outcome from the
 * recorded own windows and events. The fixture wires these parts together, with preferences stored
 * in a folder of the test. Some work goes to Workers, so the fixture finishes them before anything
 * they might use is destroyed. Expected places follow from a pointer at -10, 20 on a monitor whose
 * right edge is at 0.
 */
#include "overlay/lens.h"
#include "support/eventually.h"
#include "support/pretended_desktop.h"
#include "support/pretended_screen.h"
#include "support/pretended_user.h"
#include "support/recorded_shell.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

namespace zizo {
namespace {

// Says nothing until the page has been told.
class SlowProgram : public PretendedControls {
public:
    // Runs inside the question to the program, so a test can hold back the answer until something
    // else has happened.
    std::function<void()> while_asked = [] {};
    std::vector<AccessibleElement> elements_in(WindowId, std::span<const Point>, Milliseconds,
                                               std::stop_token) override {
        while_asked();
        return {{.name = "Send"}};
    }
};

class TheLens : public testing::Test {
protected:
    TheLens() {
        windows.windows = {{.id = 7, .title = "Mail", .program = "mail"}};
        own.windows["overlay"] = {};
    }
    // The body runs before the members are destroyed, while the Lens and all it refers to still
    // exist.
    ~TheLens() override { workers.finish(20s); }

    OwnWindow& overlay() { return own.windows["overlay"]; }
    // Payloads of one event in the order in which they were told; other events are left out.
    std::vector<std::string> told(std::string_view event) const {
        std::vector<std::string> payloads;
        for (const auto& [name, payload] : events.told())
            if (name == event) payloads.push_back(payload);
        return payloads;
    }

    TestFolder folder;
    RecordedEvents events;
    RecordedWindows own;
    PretendedWindows windows;
    PretendedScreen screen;
    PretendedUser activity;
    SlowProgram program;
    ScreenCapture capture{screen, windows};
    WindowPreferences preferences{folder.path(), events, own};
    RunRegistries runs;
    InputLease input{runs};
    Workers workers;
    // Stands last because it takes references to the members above: they are constructed before it
    // and destroyed after it.
    Lens lens{{own, windows, screen, activity, program, capture}, events, preferences, input, workers};
};

TEST_F(TheLens, IsShownToldAndSavedAsItWasSwitchedLast) {
    std::vector<std::jthread> hands;
    for (int hand = 0; hand < 7; ++hand)
        hands.emplace_back([&] { EXPECT_TRUE(lens.flip_ai_active()); });
    // Destroying the jthreads joins them, so the seven flips are done. Starting from off, an odd
    // number ends at on, and the events must alternate without a gap however the threads
    // interleave.
    hands.clear();
    EXPECT_TRUE(lens.get_ai_active());
    EXPECT_TRUE(overlay().visible);
    EXPECT_FALSE(overlay().focused);
    // A second WindowPreferences on the same folder shows that the state was stored and not just
    // kept in memory.
    EXPECT_TRUE(WindowPreferences(folder.path(), events, own).load_window_prefs().lens_on);
    EXPECT_THAT(told("ai-state"),
                testing::ElementsAre("true", "false", "true", "false", "true", "false", "true"));
}

TEST_F(TheLens, TakesTheKeyboardWhenItOpensAndNotWhenItGrows) {
    ASSERT_TRUE(lens.ask_at_cursor());
    // Reads the focus and clears it, so the next check sees only what growing does.
    EXPECT_TRUE(std::exchange(overlay().focused, false));
    lens.expand_overlay(480, 300);
    EXPECT_FALSE(overlay().focused);
    // -10 - 16 - 480 = -506, to the left of the pointer.
    EXPECT_EQ(overlay().frame.x, -506) << "beside the pointer also at its real size";
    lens.expand_overlay(600, 300);
    // At 600 wide it would reach over the right edge, so it moves to 0 - 8 - 600 = -608.
    EXPECT_EQ(overlay().frame.x, -608) << "it stays on its monitor";

    ASSERT_TRUE(lens.set_ai_active(true));
    lens.hide_overlay();
    // While the Lens is switched on, hiding leaves the window visible; closing by the desktop
    // doesn't.
    EXPECT_TRUE(overlay().visible);
    EXPECT_THAT(told("ai-toast"), testing::IsEmpty());

    lens.closed_by_desktop();
    EXPECT_FALSE(overlay().visible);
    lens.expand_overlay({}, {});
    EXPECT_TRUE(overlay().focused);
}

TEST_F(TheLens, IsPlacedByTheScaleOfTheMonitorThatItGoesTo) {
    overlay().scale = 2; // where it was last
    ASSERT_TRUE(lens.ask_at_cursor());
    // -10 - 16 - 440 = -466: the width of 440 is not doubled by the old scale.
    EXPECT_EQ(overlay().frame.x, -466);
    lens.expand_overlay(480, 300);
    EXPECT_EQ(overlay().frame.x, -506);
}

TEST_F(TheLens, OpensWithoutWaitingForASlowProgram) {
    // Holds the program's answer back until trigger-ask was told. A Lens that asked first and told
    // afterwards would run into the time limit here.
    program.while_asked = [&] { EXPECT_TRUE(eventually([&] { return !told("trigger-ask").empty(); })); };
    ASSERT_TRUE(lens.ask_at_cursor());
    // The element is still empty in this event; its name follows in hover-element.
    EXPECT_THAT(
        told("trigger-ask"),
        testing::ElementsAre(
            R"({"x":-10,"y":20,"context":{"x":-10,"y":20,"window_title":"Mail","process_name":"mail",)"
            R"("class_name":""},"element":{"name":"","value":"","role":"","container":""},"hwnd":7})"));
    EXPECT_THAT(told("hover-element"), testing::ElementsAre(testing::HasSubstr(R"("name":"Send")")));
}

} // namespace
} // namespace zizo
