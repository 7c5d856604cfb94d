/*
 * Checks the program as a whole: its five pages start, what was stored and chosen survives a
 * restart, a second start brings back the first, and the colours follow the desktop. The tests
 * mostly speak to the pages by running scripts in them, which call the program's commands and hand
 * back the result. Each needs a virtual desktop that exists before the program starts and outlives
 * it.
 */
#include "end-to-end/running_program.h"
#include "support/bus_service.h"
#include "support/test_keyboard.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

class House : public testing::Test {
protected:
    VirtualDesktop desktop;
};

TEST_F(House, StandsWithFivePagesAndEndsInOrder) {
    RunningProgram program;
    for (const char* window : {"main", "overlay", "copilot", "quill", "shield"}) {
        auto& page = program.page(window);
        page.wait_until("document.readyState === 'complete'");
        EXPECT_EQ(page.run("typeof shell.invoke"), "function") << window;
    }
    program.page("main").run("localStorage.setItem('kept', 'yes')");
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(House, KeepsWhatAPageStoredAndWhatTheUserChose) {
    TestFolder home;
    {
        RunningProgram program({.home = &home});
        auto& page = program.page("main");
        page.run("localStorage.setItem('kept', 'yes')");
        // Spreads the current choices and changes one. The value is given with blanks and a
        // capital, and comes back as "never" after the restart.
        page.run("shell.invoke('window_prefs_get').then(prefs =>"
                 " shell.invoke('window_prefs_set', { prefs: { ...prefs, working_banner: ' Never ' } }))");
        ASSERT_EQ(program.quit(), 0);
    }
    RunningProgram program({.home = &home});
    auto& page = program.page("main");
    EXPECT_EQ(page.run("localStorage.getItem('kept')"), "yes");
    EXPECT_EQ(page.run("shell.invoke('window_prefs_get').then(prefs => prefs.working_banner)"), "never");
}

// Without a tray this is the only way back to it.
TEST_F(House, ASecondStartBringsTheHiddenMainWindowBack) {
    RunningProgram program;
    auto& page = program.page("main");
    // Makes sure that this desktop really has no tray; otherwise the test would not show the case
    // it is about.
    EXPECT_THAT(program.log(), testing::HasSubstr("no place for a tray icon"));
    // This lives only in the page's memory. If it is still there at the end, the page was hidden
    // and shown again, not loaded anew.
    page.run("window.before = 'still here'");
    page.run("shell.invoke('plugin:window|close')");
    page.wait_until("document.visibilityState === 'hidden'");

    // Waits for the second process to end by itself: it wakes the first one and leaves with code
    // 0.
    const auto second = run_process(program.spec());
    ASSERT_TRUE(second) << second.error().sentence;
    EXPECT_EQ(second->exit_code, 0);
    page.wait_until("document.visibilityState === 'visible'");
    EXPECT_EQ(page.run("window.before"), "still here");
}

TEST_F(House, CanBeEndedFromItsWindow) {
    RunningProgram program;
    // The key press goes to the window that has the keyboard, so the page must have it first.
    program.page("main").wait_until("document.hasFocus() && document.activeElement.matches('textarea')");
    TestKeyboard().press({XKB_KEY_Control_L, XKB_KEY_q});
    EXPECT_EQ(program.process().wait(20s), 0);
}

TEST_F(House, RefusesWhatNobodyOffersInOneSentence) {
    RunningProgram program;
    auto& page = program.page("main");
    const auto refusal = [&](std::string_view call) {
        // Both outcomes become a value: "accepted", or the sentence of the refusal.
        return page.run(fmt::format("{}.then(() => 'accepted', sentence => sentence)", call)).dump();
    };
    // Only the capital letter differs from a real command, so names must match exactly.
    EXPECT_THAT(refusal("shell.invoke('Window_prefs_get')"), testing::HasSubstr("Window_prefs_get"));
    EXPECT_THAT(refusal("shell.invoke('window_prefs_set', { prefs: { lens_on: 1 } })"),
                testing::HasSubstr("lens_on"));
    EXPECT_THAT(refusal("shell.invoke('plugin:process|exit')"), testing::Not(testing::HasSubstr("accepted")));
}

TEST(TheColours, FollowTheDesktopUntilTheUserChooses) {
    // The portal is on the bus before the program starts, as it is asked for the colours at the
    // start. It answers 1, which means dark, to whatever is read.
    BusService portal("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                      "<interface name='org.freedesktop.portal.Settings'><method name='Read'>"
                      "<arg type='s'/><arg type='s'/><arg type='v' direction='out'/></method></interface>",
                      [](std::string_view, GVariant*) { return g_variant_new_parsed("(<<uint32 1>>,)"); });
    const auto change = [&](const char* key, guint32 value) {
        portal.announce("SettingChanged",
                        g_variant_new_parsed("('org.freedesktop.appearance', %s, <%u>)", key, value));
    };
    VirtualDesktop desktop;
    RunningProgram program;
    const auto all_become = [&](std::string_view theme) {
        for (const char* window : {"main", "shield"})
            program.page(window).wait_until(
                fmt::format("document.documentElement?.dataset.theme === '{}'", theme));
    };
    all_become("dark");
    change("color-scheme", 2);
    // Under this key 1 is about contrast. Mistaken for the colour scheme it would turn the pages
    // dark again.
    change("contrast", 1);
    all_become("light");

    auto& main = program.page("main");
    main.run("localStorage.setItem('vedid-av-theme', 'light')");
    change("color-scheme", 1);
    // Waits until the desktop's change has arrived. Without this, the check below could pass
    // merely because nothing had happened yet.
    main.wait_until("localStorage.getItem('vedid-av-desktop-theme') === 'dark'");
    EXPECT_EQ(main.run("document.documentElement.dataset.theme"), "light");
}

} // namespace
} // namespace zizo
