/*
 * Lets two people use one running program in turn and checks that neither sees the other's work
 * and that the first finds hers again. A scripted backend signs in whoever is named and records
 * its requests, and a scripted model keeps an agent busy. Ann is signed out in the middle of a
 * task, a meeting and a draft; Ben must find all of it empty, and then Ann returns.
 */
#include "end-to-end/user_with_tasks.h"
#include "support/eventually.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

// Ann leaves in the middle of everything, and Ben sits down at the same computer.
TEST(TwoUsers, OfOneComputerSeeNothingOfEachOtherAndLoseNothing) {
    UserWithTasks users;
    ScriptedBackend& backend = users.backend;
    backend.on("POST /api/auth/google", [](const ServedRequest& request) {
        // The access token is simply the name, so each session token shows whose it is: "ann" gets
        // "session-of-ann".
        const std::string name = parse_json(request.body)->at("accessToken");
        return ScriptedBackend::reply(write_json({{"success", true},
                                                  {"sessionToken", "session-of-" + name},
                                                  {"user", {{"id", name}, {"name", name}}}}));
    });
    backend.on("POST /api/agent/log", R"({"conversationId":"c1"})");
    // The file tells the test that the command has begun, and the sleep keeps it running until Ann
    // signs out.
    users.model.calls("run_command", {{"command", "touch ~/begun; sleep 60"}});
    RunningProgram program({.backend_port = backend.port()});
    DrivenPage& page = program.page("main");
    const auto invoke = [&](std::string_view command, const Json& arguments = Json::object()) {
        return page.run(fmt::format("window.shell.invoke('{}', {})", command, write_json(arguments)));
    };
    const auto sign_in = [&](const char* name) {
        invoke("sign_in_with_token", {{"accessToken", name}});
        // Waits for the account and for a message field in a visible panel, since the lines that
        // follow use both.
        page.wait_until(fmt::format("localStorage.getItem('vedid-av-account') === '{}' && "
                                    "!!document.querySelector('.panel:not([hidden]) .composer textarea')",
                                    name));
    };
    const auto field = [&] {
        return page.run("document.querySelector('.panel:not([hidden]) .composer textarea').value");
    };

    sign_in("ann");
    // The comma makes the script give true at once. Otherwise run() would wait for the agent's
    // reply, which comes only after the sign-out.
    page.run("(window.shell.invoke('agent_run', { task: 'Look for a doctor', source: 'main:90' })"
             "  .then(reply => (window.reply = reply)), true)");
    invoke("meeting_start",
           {{"mode", "meeting"}, {"captureMic", false}, {"captureSystem", false}, {"showBar", false}});
    invoke("meeting_add_entry", {{"speaker", "me"}, {"text", "Hello, is this my lawyer?"}});
    page.click(".panel:not([hidden]) .composer textarea");
    page.type("I have diabetes");
    // The sign-out has to hit a command that is really running.
    ASSERT_TRUE(eventually([&] { return is_there(program.home() / "begun"); }));
    invoke("sign_out");
    EXPECT_EQ(invoke("meeting_status")["live"], false);
    // The interrupted task still gets its reply, which says that it was stopped.
    page.wait_until("window.reply?.text.includes('Stopped')");

    sign_in("ben");
    // Ben is asked about each thing that Ann left: the draft, the session, the transcript and the
    // task under the same source.
    EXPECT_EQ(field(), "");
    EXPECT_EQ(invoke("session_list"), Json::array());
    EXPECT_EQ(invoke("meeting_transcript"), Json::array());
    EXPECT_EQ(invoke("agent_can_resume", {{"source", "main:90"}}), false);
    invoke("sign_out");

    sign_in("ann");
    EXPECT_EQ(field(), "I have diabetes");
    EXPECT_EQ(invoke("session_list").size(), 1u);
    const auto logged = [&] {
        std::vector<std::string> whose;
        for (const ServedRequest& request : backend.requests())
            if (request.path == "/api/agent/log")
                whose.emplace_back(request.header("authorization").value_or("nobody's"));
        return whose;
    };
    // Each() is also content with an empty list, so at least one log request has to be there
    // first. A request without the header counts as "nobody's" and fails the check.
    ASSERT_TRUE(eventually([&] { return !logged().empty(); }));
    EXPECT_THAT(logged(), testing::Each("Bearer session-of-ann"));
}

} // namespace
} // namespace zizo
