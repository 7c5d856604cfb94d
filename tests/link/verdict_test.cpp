/*
 * Scripts an ending for an agent's run and checks that everyone who can ask for one gets the same
 * verdict: the page, a peer through run_peer_task and an agent through spawn_agents. Each End row
 * queues the model's replies in two parts, work and answer, and each asker gets a newly built
 * agent because a run uses those replies up. A second test breaks the run off between the two
 * parts and continues it. The last test does the like for a chat with the user's own model, and
 * looks at what is filed in the history.
 */
#include "agent/progress.h"
#include "agent/run/sub_agents.h"
#include "agent/tools/files/files.h"
#include "chat/own_model_turn.h"
#include "link/peer_run.h"
#include "support/agent_at_work.h"
#include "support/scripted_own_model.h"
#include "support/tool_calls.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

// However a run has ended, all who have asked for it hear the same.
namespace zizo {
namespace {

using testing::HasSubstr;

// on_the_page does not settle is_success: Ending::answered is a success where there was nothing to
// do, but not where the only write was denied. An empty reason matches every text.
struct End {
    const char* what;
    std::function<void(AgentAtWork&, const std::string& folder)> work; // up to the answer
    std::function<void(AgentAtWork&)> answer;
    Ending on_the_page;
    bool is_success;
    const char* reason;
};

class TheVerdictOnARun : public testing::TestWithParam<End> {
protected:
    // Replaces the agent along with its script and its events, so told_to_pages() sees only the
    // latest run. Writes to "secret" are denied by the guard, which the "denied" row relies on.
    AgentAtWork& fresh_agent() {
        agent.emplace(clock);
        add_file_tools(agent->tools);
        add_sub_agent_tool(agent->tools, agent->services);
        EXPECT_TRUE(agent->guard_settings.guard_set({.deny = {folder.path() / "secret"}}));
        return *agent;
    }
    // Only queues the replies; the run begins when the caller starts one.
    AgentAtWork& agent_that_will_end_so() {
        GetParam().work(fresh_agent(), folder.path());
        GetParam().answer(*agent);
        return *agent;
    }
    // Searches from the newest event backwards for a progress record that carries an end, as
    // earlier ones may carry none.
    Ending told_to_pages() const {
        for (const auto& [name, payload] : agent->events.told() | std::views::reverse)
            if (const auto progress = read_json<AgentProgress>(payload); progress && progress->end)
                return *progress->end;
        return Ending::failed; // which the page hears as the answer to its command
    }

    // Declared before the agent, which is built on it and must be destroyed first.
    HurriedClock clock;
    TestFolder folder;
    std::optional<AgentAtWork> agent;
};

const auto writes = [](const std::string& file) {
    return ScriptedModel::call("write_file", {{"path", file}, {"content", "x"}});
};
const auto does_nothing = [](AgentAtWork&, const std::string&) {};
const auto does_its_work = [](AgentAtWork& agent, const std::string& folder) {
    agent.model.gives({writes(folder + "/a")});
};
const auto answers = [](AgentAtWork& agent) {
    for (int times = 0; times < 2; ++times) // the second is for the check
        agent.model.says("Here it is.");
};
const auto is_cut_off = [](AgentAtWork& agent) {
    // Repeated so that asking the model again meets a cut-off reply too.
    for (int times = 0; times < 4; ++times)
        agent.model.answers(ScriptedBackend::reply(R"({"parts":[{"text":"And then"}],"cutOff":true})"));
};

TEST_P(TheVerdictOnARun, IsTheSameForAllWhoAsk) {
    const End& end = GetParam();
    const auto on_the_page = agent_that_will_end_so().run("Do it");
    EXPECT_EQ(on_the_page.is_success(), end.is_success);
    EXPECT_EQ(told_to_pages(), end.on_the_page);
    // The reason may stand in the answer or in the shortfall, so both are searched.
    EXPECT_THAT(on_the_page.text + on_the_page.shortfall.value_or(""), HasSubstr(end.reason));

    // A peer gets either a text or an error: a run that fell short must reach it as the error,
    // with the reason in its sentence.
    for (const char* peer : {"agent-api:1", "browser:1"}) {
        AgentAtWork& at_work = agent_that_will_end_so();
        const auto answer = run_peer_task(at_work.services, {peer, at_work.backend.user(), "Do it"}, {}, {});
        EXPECT_EQ(answer.has_value(), end.is_success) << peer;
        EXPECT_THAT(answer ? *answer : answer.error().sentence, HasSubstr(end.reason)) << peer;
    }

    // The caller is not the scripted agent itself. It only borrows the tools, so the queued
    // replies go to the helper that spawn_agents starts.
    ToolCalls caller;
    caller.tools = agent_that_will_end_so().tools;
    caller.user = agent->backend.user();
    const Json helped =
        caller.call("spawn_agents", {{"tasks", {{{"task", "Do it"}, {"role", "worker"}}}}}).data;
    EXPECT_EQ(helped["ok"], end.is_success) << helped;
    EXPECT_EQ(helped["agents"][0]["ok"], end.is_success);
    EXPECT_THAT(write_json(helped), HasSubstr(end.reason));
}

TEST_P(TheVerdictOnARun, OutlivesAnInterruption) {
    const End& end = GetParam();
    // Only the endings that can be reached after an interruption are tried; for the other two the
    // test passes without doing anything.
    if (end.on_the_page == Ending::stopped || end.on_the_page == Ending::failed) return;
    end.work(fresh_agent(), folder.path());
    // The work is done, then the model fails and ends the first run. The answer is queued only for
    // "continue", which must still count what happened before: in "partly_done" the failed write
    // belongs to the first run, yet the resumed one falls short.
    agent->model.calls("list_directory", {{"path", folder.path().string()}}).fails(400);
    agent->run("Do it");
    end.answer(*agent);
    const auto resumed = agent->run("continue");
    EXPECT_EQ(resumed.is_success(), end.is_success);
    EXPECT_EQ(told_to_pages(), end.on_the_page);
    EXPECT_THAT(resumed.text + resumed.shortfall.value_or(""), HasSubstr(end.reason));
}

// "denied" and "partly_done" differ in what was achieved: a single refused write leaves nothing
// done, while one good write out of two makes the run fall short.
const End ends[] = {
    {"whole", does_its_work, answers, Ending::done, true, ""},
    {"cut_off", does_its_work, is_cut_off, Ending::fell_short, false, "cut off"},
    {"failed", does_nothing,
     [](AgentAtWork& agent) { agent.model.fails(400, R"({"error":"no such model"})"); }, Ending::failed,
     false, "no such model"},
    {"denied",
     [](AgentAtWork& agent, const std::string& folder) { agent.model.gives({writes(folder + "/secret")}); },
     answers, Ending::answered, false, "Not allowed"},
    {"stopped", does_its_work,
     [](AgentAtWork& agent) {
         // Runs when the model is asked, so the stop comes in mid-run. The run's id depends on who
         // asked, hence all active ones are cancelled.
         agent.model.does([&agent] {
             for (const std::string& run : agent.runs.agent_active_runs())
                 agent.runs.cancel_run(run);
             return ScriptedModel::reply({});
         });
     },
     Ending::stopped, false, "Stopped"},
    {"partly_done",
     [](AgentAtWork& agent, const std::string& folder) {
         // No file can be created directly in /proc, not even by root, so the second write fails
         // wherever the test runs.
         agent.model.gives({writes(folder + "/a"), writes("/proc/b")});
     },
     answers, Ending::fell_short, false, "This failed"},
    {"nothing_to_do", does_nothing, answers, Ending::answered, true, "Here it is."},
};
// GoogleTest takes only letters, digits and underscores in these names, and they must differ,
// hence "cut_off".
INSTANTIATE_TEST_SUITE_P(, TheVerdictOnARun, testing::ValuesIn(ends),
                         [](const auto& info) { return info.param.what; });

// It does no work, so no more can become of it. What is no whole answer isn't filed as one.
TEST(TheVerdictOnAChatWithTheOwnModel, IsThatOnARun) {
    // One server-sent event that holds the whole text together with its finish reason.
    const auto ends_so = [](const char* text, const char* end) {
        return event_stream(
            {"data: " +
             write_json({{"choices", {{{"delta", {{"content", text}}}, {"finish_reason", end}}}}}) + "\n\n"});
    };
    // Unlike in a run, a cut-off answer is a success here, with a note added to it. A thought that
    // is never closed leaves no answer, and "stopped" has the same reply as "whole", so only the
    // stop can make the difference.
    const struct {
        const char* what;
        ServedResponse answer;
        bool is_success;
        const char* reason;
    } chats[] = {
        {"whole", ends_so("Here it is.", "stop"), true, "Here it is."},
        {"cut off", ends_so("And then", "length"), true, "And then\n\n> The answer was cut off here."},
        {"only thought", ends_so("<think>Hm", "length"), false, "answered nothing"},
        {"failed", ScriptedBackend::reply(R"({"error":"no such model"})", 400), false, "no such model"},
        {"stopped", ends_so("Here it is.", "stop"), false, "Stopped"},
    };
    for (const auto& [what, answer, is_success, reason] : chats) {
        ScriptedOwnModel own;
        own.answers(answer);
        own.server.sign_in();
        HistoryWriter history(own.server.client, own.events, own.workers, std::nullopt);
        OpenConversation open;
        std::stop_source stop;
        // Requested before the chat is sent, so the outcome does not hang on timing.
        if (std::string_view(what) == "stopped") stop.request_stop();
        const auto reply = send_chat_to_own_model(own.model, own.events, history, open, {own.server.user()},
                                                  {"Where is it?"}, stop.get_token());
        EXPECT_EQ(reply.has_value(), is_success) << what;
        EXPECT_THAT(reply ? reply->text : reply.error().sentence, HasSubstr(reason)) << what;
        const auto filed = own.bodies_sent_to("/api/agent/log");
        // One entry in the log for a success, none otherwise.
        ASSERT_EQ(filed.size(), std::size_t(is_success)) << what;
        if (is_success) {
            // What is filed is the text the user got, with the note on a cut-off answer included.
            EXPECT_EQ(filed[0]["result"], reply->text) << what;
        }
    }
}

} // namespace
} // namespace zizo
