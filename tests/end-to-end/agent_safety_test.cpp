#include "base/files.h"
#include "end-to-end/running_program.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

TEST(AgentSafetySettings, HoldWhatTheUserForbids) {
    VirtualDesktop desktop;
    RunningProgram program;
    auto& page = program.page("main");
    const auto guard = [&](std::string_view part) {
        return page.run(fmt::format("shell.invoke('guard_get').then(guard => guard.{})", part));
    };
    const auto choose = [&](std::string_view name) {
        page.wait_until(
            fmt::format("[...document.querySelectorAll('.item')]"
                        ".filter(item => item.textContent.startsWith('{}')).map(item => item.click()).length",
                        name));
    };
    choose("Settings");
    choose("Agent safety");
    page.wait_until("!!document.querySelector('[aria-label=\"New rule\"]')");
    page.picture("agent-safety-empty");

    page.click("[aria-label='New rule']");
    page.type("~/private/*");
    EXPECT_EQ(guard("deny"), Json::array()) << "a half typed rule holds";
    page.press("Enter");
    page.type("run_command:*git push*");
    page.click("[aria-label='New command']");
    page.type("~/bin/check");
    page.press("Enter");
    page.click(".switch");
    page.wait_until("!!document.querySelector('dialog[open]')");
    page.picture("agent-safety-warning");
    page.press("Escape");
    page.wait_until("shell.invoke('guard_get').then(guard => guard.pre_tool.length === 1)");
    EXPECT_EQ(guard("deny"), Json({"~/private/*", "run_command:*git push*"}));
    EXPECT_EQ(guard("unrestricted"), false);
    page.picture("agent-safety");
    EXPECT_THAT(read_file(program.settings_folder() / "guard.json").value(),
                testing::HasSubstr("~/private/*"));
}

} // namespace
} // namespace zizo
