/*
 * Checks that a task survives the death of the program. A first program is killed while a command
 * runs; a second one with the same home and backend is told to continue, and the test reads from
 * its request to the model what it knows of the earlier steps.
 */
#include "agent/state/checkpoint.h"
#include "end-to-end/running_program.h"
#include "support/agent_at_work.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::AllOf;
using testing::HasSubstr;

// Signs in, gives the task and waits for the reply, or for the problem with "failed: " in front.
// The task stands between single quotes in the script, so it must not contain one.
std::string give_task(DrivenPage& page, std::string_view task) {
    return page
        .run(fmt::format("shell.invoke('sign_in_with_token', {{ accessToken: 'token' }}).then(() => "
                         "shell.invoke('agent_run', {{ task: '{}', source: 'main:1' }})).then(reply => "
                         "reply.text, problem => 'failed: ' + problem)",
                         task))
        .get<std::string>();
}

// The program dies in the middle of a command. Started again, it knows what was done, and what may not have
// been.
TEST(AJob, GoesOnAfterTheProgramWasKilled) {
    // These outlive both programs. The home folder is what carries the state from the first to the
    // second.
    VirtualDesktop desktop;
    TestFolder home;
    ScriptedBackend backend;
    ScriptedModel model{backend};
    const std::string user = R"("user":{"id":"ana","name":"Ana"})";
    backend.on("POST /api/auth/google", R"({"success":true,"sessionToken":"token",)" + user + "}");
    backend.on("GET /api/auth/me", R"({"success":true,)" + user + "}");
    const RunningProgram::Options options{.backend_port = backend.port(), .home = &home};

    model.gives({ScriptedModel::call("update_plan", {{"plan", {"Write a list", "Send it"}}}),
                 ScriptedModel::call("write_file", {{"path", "~/list.txt"}, {"content", "milk"}})});
    // The file shows that the command has begun, and the sleep keeps it from ending before the
    // kill.
    model.calls("run_command", {{"command", "touch ~/sending; sleep 60"}});
    {
        RunningProgram program(options);
        // Unlike give_task this doesn't wait for the reply, which will never come; void drops the
        // promise.
        program.page("main").run(
            "void shell.invoke('sign_in_with_token', { accessToken: 'token' }).then(() => "
            "shell.invoke('agent_run', { task: 'Send my list', source: 'main:1' }))");
        EXPECT_TRUE(eventually([&] { return is_there(home / "sending"); }));
        program.kill();
    }

    // The second text answers the question about the open plan. The user still gets the first.
    model.says("Your list is on its way.").says("All of the plan is done."); // which it has not ticked off
    RunningProgram program(options);
    EXPECT_EQ(give_task(program.page("main"), "continue"), "Your list is on its way.");
    // The first content of the last request. It has to carry the original task and not the word
    // "continue".
    const std::string task = model.requests().back()["contents"][0]["parts"][0]["text"];
    // The finished file is listed as a step that was done, while the command is marked as under
    // way, since nobody knows how far it came.
    EXPECT_THAT(task, AllOf(HasSubstr("[TASK]\nSend my list\n"), HasSubstr("interrupted after 2 steps"),
                            HasSubstr("→ 1. Write a list"), HasSubstr("1. Writing ~/list.txt\n"),
                            HasSubstr("2. $ touch ~/sending; sleep 60 (was under way")));
}

} // namespace
} // namespace zizo
