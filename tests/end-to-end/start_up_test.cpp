/*
 * Checks what the program does around its start: its global shortcut, also when that is taken,
 * damaged settings, a start in the background and a disk that takes nothing. The tests share a
 * desktop and a home folder, but start the program themselves, because most have to prepare
 * something before it runs.
 */
#include "base/files.h"
#include "end-to-end/running_program.h"
#include "platform/global_shortcuts.h"
#include "support/test_keyboard.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

class StartUp : public testing::Test {
protected:
    VirtualDesktop desktop;
    TestFolder home;
};

TEST_F(StartUp, MakesAShortcutThatReachesThePageWhateverHasTheFocus) {
    RunningProgram program;
    auto& page = program.page("main");
    page.run("shell.listen('capture-analyze', payload => { window.asked = payload === null })");
    page.run("shell.invoke('plugin:window|hide')");
    // Hidden and without the focus, the page can learn of the keys only through the global
    // shortcut.
    page.wait_until("document.visibilityState === 'hidden' && !document.hasFocus()");
    TestKeyboard keys;
    keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_s});
    page.wait_until("window.asked");
    page.wait_until("document.hasFocus()");
}

TEST_F(StartUp, GoesOnWithAShortcutThatAnotherProgramHolds) {
    const auto other_program = desktop_shortcuts();
    // X11 gives a key combination to one client only, so this has to come before the program
    // starts, and held keeps it until the test ends.
    const auto held = other_program->grab({.control = true, .shift = true, .key = "S"}, [] {});
    ASSERT_TRUE(held);
    RunningProgram program;
    program.page("main").wait_until(
        "shell.invoke('shortcuts_list').then(list =>"
        " list.filter(one => !one.available).map(one => one.id).join() === 'capture')");
}

TEST_F(StartUp, KeepsADamagedSettingsFileAside) {
    const fs::path folder = home / ".config" / "vedid-av";
    ASSERT_TRUE(replace_file(folder / "window_prefs.json", R"({"share_usage_stats": false, "lens)"));
    RunningProgram program({.home = &home});
    auto& page = program.page("main");
    // Changing a setting makes the program write the file anew, which must not cost the user the
    // damaged one.
    page.run("shell.invoke('window_prefs_set', { prefs: { start_in_background: true } })");
    int kept = 0;
    for (const auto& file : fs::directory_iterator(folder))
        kept += file.path().filename().string().starts_with("window_prefs.json.unreadable-");
    EXPECT_EQ(kept, 1);
    EXPECT_EQ(program.quit(), 0);

    RunningProgram in_background({.home = &home});
    auto& hidden = in_background.page("main");
    hidden.wait_until("document.visibilityState === 'hidden'");
    // A second start in the same home ends by itself, and the first program shows its window
    // instead.
    ASSERT_TRUE(run_process(in_background.spec()));
    hidden.wait_until("document.visibilityState === 'visible'");
}

// As on a full disk.
TEST_F(StartUp, SaysThatItCanKeepNothing) {
    // /dev/null is no folder, so nothing can be created below it, whatever rights the test has.
    const fs::path nowhere = "/dev/null/folder";
    RunningProgram program({.environment = {{"XDG_CONFIG_HOME", nowhere}, {"TMPDIR", nowhere}}});
    EXPECT_THAT(program.log(), testing::HasSubstr("Nothing new can be kept"));
    EXPECT_EQ(program.quit(), 0);
}

} // namespace
} // namespace zizo
