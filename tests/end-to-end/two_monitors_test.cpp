/*
 * Splits one virtual screen into two monitors of different scale and checks that windows keep
 * their size and stay within reach. SetUp() has to lay out the monitors before the program starts,
 * so the program is an optional that is filled there and not a plain member.
 */
#include "end-to-end/running_program.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

// Our windows are made on the left monitor, and the user works on the right one, which has twice its scale.
class OnTwoMonitors : public testing::Test {
protected:
    void SetUp() override {
        // Pixels, then millimetres, then the position: left covers x from 0 to 499, right from 500
        // to 1919. Their names are the ones that the scale factors below refer to.
        ASSERT_TRUE(does({"xrandr", "--setmonitor", "left", "500/130x600/160+0+0", "screen"}));
        ASSERT_TRUE(does({"xrandr", "--setmonitor", "right", "1420/380x1080/290+500+0", "none"}));
        program.emplace(
            RunningProgram::Options{.environment = {{"QT_SCREEN_SCALE_FACTORS", "left=1;right=2"}}});
        // Puts the pointer on the right monitor, where the windows are then expected.
        ASSERT_TRUE(does({"xdotool", "mousemove", "1200", "300"}));
    }

    static bool does(std::vector<std::string> command) {
        return run_process({std::move(command)})->succeeded();
    }

    VirtualDesktop desktop;
    std::optional<RunningProgram> program;
};

TEST_F(OnTwoMonitors, TheLensKeepsItsSize) {
    auto& lens = program->page("overlay");
    lens.wait_until("!!document.querySelector('.pill')");

    // The notice goes by itself, on a busy machine maybe before it was seen. Its window keeps its last size.
    ASSERT_TRUE(eventually([&] {
        lens.run("shell.invoke('set_ai_active', { active: true })");
        if (eventually([&] { return lens.run("!!document.querySelector('.toast')") == true; }, 3s))
            lens.wait_until("!document.querySelector('.toast')");
        // A ratio of 2 tells that the window has arrived on the right monitor. Until then the
        // notice is called up again.
        return lens.run("devicePixelRatio") == 2;
    }));
    // In the page's own pixels; on this monitor that is 400 by 112 on the screen.
    lens.wait_until("innerWidth === 200 && innerHeight === 56");
}

TEST_F(OnTwoMonitors, ThePilotBarIsNotCutOff) {
    auto& bar = program->page("copilot");
    bar.wait_until("!!document.querySelector('button')");
    program->page("main").wait_until("document.hasFocus()");
    bar.run("shell.invoke('copilot_show')");
    bar.wait_until("!document.hidden && devicePixelRatio === 2");
    // Computes the width of the window's shape in screen pixels from the bar's own width: 300
    // gives 2 * 301 + 1 = 603. A narrower shape would cut off its edge.
    const std::string wanted =
        fmt::format("Window shape extents:  {}x",
                    bar.run("2 * (document.querySelector('.pilot').offsetWidth + 1) + 1").dump());
    std::string told;
    EXPECT_TRUE(eventually([&] {
        told = run_process({{"xwininfo", "-shape", "-name", "Zizo Pilot"}})->output.text();
        return told.contains(wanted);
    })) << told
        << wanted;
}

TEST_F(OnTwoMonitors, AnOpenWindowComesBackFromOneThatWasUnplugged) {
    auto& main = program->page("main");
    main.wait_until("document.hasFocus()");
    // Moves the window to x = 800, well inside the right monitor. The ^ and $ let only the exact
    // title match.
    ASSERT_TRUE(
        does({"xdotool", "search", "--onlyvisible", "--name", "^Zuze Vuvurar$", "windowmove", "800", "100"}));
    main.wait_until("screenX > 600");
    ASSERT_TRUE(does({"xrandr", "--delmonitor", "right"}));
    ASSERT_TRUE(eventually([&] {
        main.run("shell.invoke('show_main_window')");
        // Left of 500 is the monitor that remains.
        return main.run("screenX < 500") == true;
    }));
}

} // namespace
} // namespace zizo
