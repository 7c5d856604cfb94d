/*
 * Checks the guard from two sides: rules typed into the settings page have to reach the running
 * program and guard.json, and rules set through guard_set have to decide what a scripted model's
 * tool calls may do. In the second test five calls go out in turn and meet a deny rule, a declined
 * question, a hook, a refusal and an allowed path. The errors sent back to the model tell why a
 * call ended, and the home folder tells whether it did anything.
 */
#include "base/files.h"
#include "end-to-end/running_program.h"
#include "support/agent_at_work.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

TEST(AgentSafetySettings, HoldWhatTheUserForbids) {
    VirtualDesktop desktop;
    RunningProgram program;
    auto& page = program.page("main");
    // Asks the program and not the page, so the checks see what is in force rather than what a
    // field displays.
    const auto guard = [&](std::string_view part) {
        return page.run(fmt::format("shell.invoke('guard_get').then(guard => guard.{})", part));
    };
    // The awaited value is the number of items clicked. It is 0 while no item starts with the
    // name, so the wait goes on, and the click happens in the same evaluation that ends it.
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
    // Typed without a click on "New rule" again, so Enter has to leave the focus in a field for
    // the next rule. This rule gets no Enter of its own: moving on to "New command" must be enough
    // to keep it.
    page.type("run_command:*git push*");
    page.click("[aria-label='New command']");
    page.type("~/bin/check");
    page.press("Enter");
    page.click(".switch");
    page.wait_until("!!document.querySelector('dialog[open]')");
    page.picture("agent-safety-warning");
    // Escape turns the warning down, so `unrestricted` has to be false still.
    page.press("Escape");
    // The command is the last entry made, so once it is there the deny list can be read without
    // another wait.
    page.wait_until("shell.invoke('guard_get').then(guard => guard.pre_tool.length === 1)");
    EXPECT_EQ(guard("deny"), Json({"~/private/*", "run_command:*git push*"}));
    EXPECT_EQ(guard("unrestricted"), false);
    page.picture("agent-safety");
    EXPECT_THAT(read_file(program.settings_folder() / "guard.json").value(),
                testing::HasSubstr("~/private/*"));
}

TEST(AgentSafety, LetsNothingForbiddenTouchTheDisk) {
    VirtualDesktop desktop;
    ScriptedBackend backend;
    // A member without outer braces, so that it can be spliced into both replies.
    const std::string user = R"("user":{"id":"ana","name":"Ana"})";
    backend.on("POST /api/auth/google", R"({"success":true,"sessionToken":"token",)" + user + "}");
    backend.on("GET /api/auth/me", R"({"success":true,)" + user + "}");
    ScriptedModel model(backend);
    const auto writes = [](const char* path) {
        return ScriptedModel::call("write_file", {{"file_path", path}, {"content", ""}});
    };
    // One after the other: a no ends all that came together with it.
    for (const Json& call :
         {writes("~/work/../denied/a"), writes("~/work/../declined"), writes("~/work/hooked"),
          ScriptedModel::call("run_command", {{"command", "touch ~/refused; false && reboot"}}),
          writes("~/work/allowed")})
        model.gives({call});
    RunningProgram program({.backend_port = backend.port()});
    auto& page = program.page("main");
    page.run("shell.invoke('sign_in_with_token', { accessToken: 'token' })");
    page.run(
        R"(shell.invoke('guard_set', { config: { mode: 'approve', deny: ['~/denied/*'], allow: ['~/work/*'],
        pre_tool: [{ command: 'grep -q hooked && exit 2; exit 0' }] } }))");
    // Has to listen before the run starts, or a question could go by unanswered. It says no to
    // whatever carries a request_id.
    page.run(R"(shell.listen('agent-progress', ({ request_id }) => {
        if (request_id) shell.invoke('agent_confirm', { requestId: request_id, approved: false });
    }), true)");
    // Both outcomes become true, so a run that ends in an error doesn't fail the test here.
    page.run("shell.invoke('agent_run', { task: 'Write my files' }).then(() => true, () => true)");

    std::vector<std::string> errors;
    // Request 0 carries the task and no results yet. The result of the first call comes with
    // request 1, that of the fifth with request 5. A result without an error yields "", which
    // stands for success.
    for (std::size_t request = 1; request <= 5; ++request)
        errors.push_back(model.results_in(request).at(0).value("error", ""));
    using testing::StartsWith;
    EXPECT_THAT(errors, testing::ElementsAre(
                            StartsWith("Blocked by the user's deny rule"), StartsWith("The user declined"),
                            StartsWith("A pre-tool hook blocked"), StartsWith("Refused"), ""));
    // For "denied" it is the folder itself that must be missing, so not even the parent of the
    // forbidden file may be made. The refused command would have left its file through `touch`, as
    // `false` keeps `reboot` from running in any case.
    for (const char* name : {"denied", "declined", "work/hooked", "refused"})
        EXPECT_FALSE(is_there(program.home() / name)) << name;
    EXPECT_TRUE(is_there(program.home() / "work/allowed"));
}

} // namespace
} // namespace zizo
