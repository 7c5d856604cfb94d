/*
 * Runs the spawn_agents tool against a scripted backend. One call splits into a run per task, each
 * of which posts its own requests to the step endpoint, and the tool returns when their reports
 * are gathered. By default the fixture answers with an echo of the task; tests that need tool
 * calls put a ScriptedModel on the same backend. The rest is about what a sub-agent shares with
 * the run that started it: stop signal, user messages, guard rules and refusals.
 */
#include "agent/run/sub_agents.h"
#include "agent/tools/files/files.h"
#include "support/agent_at_work.h"
#include "support/eventually.h"
#include "support/tool_calls.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class SubAgents : public testing::Test {
protected:
    SubAgents() {
        add_file_tools(agent.tools);
        add_sub_agent_tool(agent.tools, agent.services);
        // The handler calls the virtual answer() when a request arrives, not now, so a derived
        // fixture's version is used although this is registered in the base constructor.
        agent.backend.on("POST /api/agent/step",
                         [this](const ServedRequest& request) { return answer(request.body); });
    }

    // Blocks until the tool returns. The stop token belongs to the fixture's stop source, so
    // another thread can end the call. The run id shows up in those of the sub-agents, with
    // "main:1" written as "main-1".
    ToolOutcome spawn(Json arguments, std::string run_id = "main:1") {
        DesktopState desktop;
        const UserSession user = agent.backend.user();
        const ToolCallContext context{run_id, user, stop.get_token(), desktop};
        return agent.tools.find("spawn_agents")->execute_tool(context, arguments);
    }
    static Json researchers(int count) {
        Json tasks = Json::array();
        for (int i = 1; i <= count; ++i)
            tasks.push_back({{"task", "job " + std::to_string(i)}});
        return {{"tasks", std::move(tasks)}};
    }

    // Each says what it was asked for.
    virtual ServedResponse answer(const std::string& request) {
        // Searches the raw JSON body, where the line break is still a backslash and an n: "[TASK]"
        // and these two make the 8 characters to skip. The task ends at the next quote, so test
        // tasks must not contain any.
        const auto task = request.find("[TASK]\\n") + 8;
        const std::string job = request.substr(task, request.find('"', task) - task);
        if (job == "fail") return ScriptedBackend::reply(R"({"error":"no such model"})", 400);
        return ScriptedBackend::reply(write_json({{"parts", {{{"text", "report on " + job}}}}}));
    }

    HurriedClock clock;
    AgentAtWork agent{clock};
    std::stop_source stop;
};

TEST_F(SubAgents, ReportInTheOrderOfTheirTasks) {
    // The blank task is left out but keeps its place in the numbering, hence "agent 3" for the
    // second result. "Worker" with a capital is no known role and falls back to researcher. A name
    // of 50 characters is cut to 39 and an ellipsis.
    const auto outcome = spawn({{"tasks",
                                 {{{"task", "one"}, {"name", std::string(50, 'n')}, {"role", "Worker"}},
                                  {{"task", " "}},
                                  {{"task", "fail"}, {"role", "worker"}},
                                  {{"task", "four"}}}}});
    EXPECT_EQ(outcome.text, "2 of 3 sub-agent(s) finished");
    const Json& agents = outcome.data["agents"];
    EXPECT_EQ(agents[0], (Json{{"name", std::string(39, 'n') + "…"},
                               {"ok", true},
                               {"report", "report on one"},
                               {"role", "researcher"}}));
    EXPECT_EQ(agents[1]["name"], "agent 3");
    EXPECT_EQ(agents[1]["ok"], false);
    EXPECT_THAT(agents[1]["error"].get<std::string>(), HasSubstr("no such model"));
    EXPECT_EQ(agents[2]["report"], "report on four");
    // A blank task does not count as dropped; that is for tasks beyond the limit.
    EXPECT_FALSE(outcome.data.contains("dropped"));
    EXPECT_THAT(agent.feed(), testing::Contains("thinking Starting 3 sub-agent(s): " + std::string(39, 'n') +
                                                "…, agent 3, agent 4"));

    // Sub-agents leave nothing behind once they are done, neither a registered run nor a ledger.
    EXPECT_THAT(agent.runs.agent_active_runs(), IsEmpty());
    EXPECT_FALSE(agent.checkpoints.read_run_ledger("sub:main-1:1.1:researcher"));
}

TEST_F(SubAgents, GetOnlyTheToolsOfTheirRole) {
    spawn({{"tasks", {{{"task", "one"}, {"role", "worker"}}}}});
    // Looks at the last request the backend got, so it must be called after the spawn it is meant
    // to check.
    const auto tools = [&] {
        std::vector<std::string> names;
        const Json request = parse_json(agent.backend.last_request().body).value();
        for (const Json& tool : request["tools"])
            names.push_back(tool["name"]);
        return names;
    };
    EXPECT_THAT(tools(), testing::IsSupersetOf({"read_file", "edit_file", "update_plan"}));
    // A single "task" without a list works too, and without a role it makes a researcher.
    spawn({{"task", "one"}});
    EXPECT_THAT(tools(), testing::Contains("read_file"));
    EXPECT_THAT(tools(), testing::Not(testing::Contains("edit_file")));
    EXPECT_THAT(tools(), testing::Not(testing::Contains("spawn_agents")));
}

TEST_F(SubAgents, KeepTheirHandsOffTheDesktop) {
    // The tool is there for the main run, yet even a worker is told that it is unknown. The 400
    // that follows ends the sub-agent.
    agent.tools.add("click", [](const ToolCallContext&, const ToolArguments&) { return tool_ok("clicked"); });
    ScriptedModel model(agent.backend);
    model.calls("click", {{"x", 1}, {"y", 1}}).fails(400);
    spawn({{"task", "one"}, {"role", "worker"}});
    EXPECT_EQ(model.results_in(1).at(0)["error"], "Unknown tool: click");
    EXPECT_EQ(agent.notice.shown, 0) << "nobody would take the banner away again";
}

TEST_F(SubAgents, HearWhatTheUserSaysToTheMainRun) {
    // The registry accepts texts only for a registered run, so the main run has to be active while
    // the sub-agent works.
    const ActiveRun main_run(agent.runs, "main:1");
    ScriptedModel model(agent.backend);
    // The user speaks while the first request is being served. Answering with a tool call forces a
    // second request, the first one that can carry the message.
    model.does([&] {
        EXPECT_TRUE(agent.runs.agent_steer("main:1", "Wait, not into German!"));
        return ScriptedModel::reply({ScriptedModel::call("list_directory", {{"path", "/"}})});
    });
    model.says("I left it in English.");
    spawn({{"task", "Translate the letter"}, {"role", "worker"}});
    EXPECT_THAT(write_json(model.requests().at(1)["contents"].back()),
                testing::AllOf(HasSubstr("said to the main agent"), HasSubstr("Wait, not into German!")));
    // The sub-agent has only read the message; it is still there for the main run to take.
    EXPECT_THAT(agent.runs.take_user_updates("main:1"), ElementsAre("Wait, not into German!"));
}

TEST_F(SubAgents, TellWhatWasNotAllowed) {
    ASSERT_TRUE(agent.guard_settings.guard_set({.deny = {"/forbidden"}}));
    ScriptedModel model(agent.backend);
    model.calls("write_file", {{"path", "/forbidden"}, {"content", ""}}).says("Done.");
    const auto outcome = spawn({{"task", "Write it"}, {"role", "worker"}});
    EXPECT_EQ(outcome.data["agents"][0]["denied"], Json::array({"write_file: /forbidden"}));
    EXPECT_EQ(outcome.failure_kind, FailureKind::declined) << "the main run stands as if refused itself";
}

TEST_F(SubAgents, OnlyReadWhichIsNoRefusalOfTheUsers) {
    ScriptedModel model(agent.backend);
    model.calls("write_file", {{"path", "a.txt"}, {"content", ""}}).says("It has to be written.");
    const auto outcome = spawn({{"task", "Write it"}});
    // Two requests mean that the refused write did not end the run. A researcher's missing right
    // to write is not reported as denied, unlike the deny rule in the test above.
    EXPECT_EQ(model.requests().size(), 2u) << "it has done its job";
    EXPECT_EQ(outcome.data["ok"], true);
    EXPECT_THAT(model.results_in(1).at(0).value("error", ""), HasSubstr("the main agent makes the changes"));
    EXPECT_FALSE(outcome.data["agents"][0].contains("denied"));
    EXPECT_EQ(outcome.failure_kind, FailureKind::other);
}

TEST_F(SubAgents, AreRefusedWithTheReason) {
    // An id that begins with "sub:" belongs to a sub-agent, which may not start others.
    EXPECT_THAT(spawn(researchers(1), "sub:main-1:1.1:worker").text,
                HasSubstr("cannot start more sub-agents"));
    EXPECT_THAT(spawn({{"tasks", "many"}}).text, HasSubstr("Give at least one task"));
    // Six tasks against a limit of four: the fifth and sixth are dropped before roles are checked,
    // so read-only mode has no worker to object to. With the worker moved to the first place the
    // whole call is refused.
    Json tasks = researchers(6);
    tasks["tasks"][4]["role"] = "worker";
    ASSERT_TRUE(agent.guard_settings.guard_set({.mode = "read_only"}));
    const auto outcome = spawn(tasks); // the worker is the fifth, which does not run
    EXPECT_EQ(outcome.data["agents"].size(), 4u);
    EXPECT_EQ(outcome.data["dropped"],
              "2 task(s) beyond the limit of 4 parallel sub-agents were not run; call "
              "spawn_agents again for them.");
    tasks["tasks"][0]["role"] = "worker";
    EXPECT_THAT(spawn(tasks).text, HasSubstr("Read-only mode is on"));
}

// Holds back every answer until release(), which makes it visible how many requests are under way
// at once. Both members are atomic because the backend and the test use them from different
// threads.
class WaitingSubAgents : public SubAgents {
protected:
    ServedResponse answer(const std::string& request) override {
        ++asked;
        released.wait(false);
        return SubAgents::answer(request);
    }
    void release() {
        // The value must change before the notification, or a woken waiter would see false and
        // sleep on. It stays true, so later requests pass straight through.
        released = true;
        released.notify_all();
    }
    std::atomic<int> asked = 0;
    std::atomic<bool> released = false;
};

TEST_F(WaitingSubAgents, WorkAtTheSameTime) {
    // spawn() blocks the test's own thread, so another one has to watch and release. Were the
    // sub-agents run one after the other, asked would stop at 1 and the wait would fail.
    std::jthread releases([&] {
        EXPECT_TRUE(eventually([&] { return asked == 4; }));
        EXPECT_THAT(agent.runs.agent_active_runs(),
                    ElementsAre("sub:main-1:1.1:researcher", "sub:main-1:1.2:researcher",
                                "sub:main-1:1.3:researcher", "sub:main-1:1.4:researcher"));
        release();
    });
    EXPECT_EQ(spawn(researchers(4)).text, "4 of 4 sub-agent(s) finished");
}

TEST_F(WaitingSubAgents, StopWithTheRunThatStartedThem) {
    std::jthread stops([&] {
        EXPECT_TRUE(eventually([&] { return asked == 3; }));
        stop.request_stop();
    });
    const auto outcome = spawn(researchers(3));
    // spawn() has to return while the answers are still held back. The release comes afterwards
    // and frees the handlers, which wait on members of this fixture.
    release();
    EXPECT_EQ(outcome.text, "0 of 3 sub-agent(s) finished");
    EXPECT_EQ(outcome.data["agents"].size(), 3u);
    EXPECT_THAT(agent.runs.agent_active_runs(), IsEmpty());
}

} // namespace
} // namespace zizo
