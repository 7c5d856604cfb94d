/*
 * Runs the agent against a scripted server that plays the user's own model. OwnAgentModel stands
 * in front of the backend's model and decides for each run which of the two answers, so the tests
 * script one or both and then look at who was asked. own.chats() holds the requests that reached
 * the own model, and from them the tests read which messages, tools and limits were sent. The last
 * test sends a chat without an agent run.
 */
#include "agent/run/model/own_agent_model.h"
#include "agent/tools/files/files.h"
#include "agent/tools/research_model.h"
#include "chat/own_model_turn.h"
#include "support/agent_at_work.h"
#include "support/eventually.h"
#include "support/scripted_own_model.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::Not;

class OnTheOwnModel : public testing::Test {
protected:
    OnTheOwnModel() {
        add_file_tools(agent.tools);
        add_research_model_tool(agent.tools, own.model, agent.events);
        // The remaining built-in tools get a stub, so that the model is offered the full list. The
        // check keeps the real file and research tools from being replaced.
        for (const ToolRecord& record : built_in_tools())
            if (!agent.tools.has(record.declaration.name))
                agent.tools.add(record.declaration.name, [](auto&, auto&) { return tool_ok("Nothing."); });
    }

    // Picks the answer by the number of chats so far, which already includes the one being served,
    // and repeats the last answer when they run out: with three answers, the first request gets
    // index 0 and the fifth min(5, 3) - 1 = 2. The list must not be empty.
    void answers_in_turn(std::vector<ServedResponse> answers) {
        own.server.on("POST /v1/chat/completions", [this, answers](const ServedRequest&) {
            return answers.at(std::min(own.chats().size(), answers.size()) - 1);
        });
    }

    HurriedClock clock;
    ScriptedOwnModel own;
    // agent gets only the address of model, which is built after it because it needs agent's
    // backend_model and events. The order of these two must stay.
    AgentAtWork agent{clock, &model};
    OwnAgentModel model{own.model, agent.backend_model, agent.events};
};

TEST_F(OnTheOwnModel, ARunCallsToolsAndKnowsNoPictures) {
    const std::string note = agent.backend.folder() / "note.txt";
    // A streamed call arrives in pieces with the same index. The second piece has no name, and
    // only both arguments joined together make valid JSON.
    const auto fragment = [](Json function) {
        return delta_event({{"tool_calls", {{{"index", 0}, {"function", function}}}}});
    };
    answers_in_turn(
        {event_stream({fragment({{"name", "write_file"}, {"arguments", R"({"path":")" + note}}),
                       fragment({{"arguments", R"(","content":"Milk"})"}})}),
         event_stream({fragment({{"name", "read_file"}, {"arguments", write_json({{"path", note}})}})}),
         model_says("<think>Hm.</think> It says Milk.")});
    EXPECT_EQ(agent.run("Note milk").text, "It says Milk.");
    EXPECT_EQ(read_file(note), "Milk");
    EXPECT_TRUE(agent.model.requests().empty());

    const Json last = own.chats().back();
    EXPECT_THAT(last["messages"].back()["content"], HasSubstr("Milk"));
    EXPECT_THAT(last["messages"][0]["content"], HasSubstr("\nSAFETY\n"));
    EXPECT_THAT(last["messages"][0]["content"], Not(HasSubstr("UI AUTOMATION")));
    EXPECT_THAT(write_json(last["tools"]), Not(HasSubstr("\"capture_screen\"")));
    EXPECT_EQ(last["max_tokens"], 4096);
}

TEST_F(OnTheOwnModel, TwoCallsStayTwoWhenTheServerNumbersThemAlike) {
    const std::string note = agent.backend.folder() / "note.txt";
    // Both calls claim index 0, so only their ids keep them apart. Joined by index alone, they
    // would become one call and the note would not be written.
    const auto piece = [](const char* id, const char* name, const std::string& arguments) {
        return delta_event(
            {{"tool_calls",
              {{{"index", 0}, {"id", id}, {"function", {{"name", name}, {"arguments", arguments}}}}}}});
    };
    answers_in_turn(
        {event_stream({piece("a", "list_windows", ""),
                       piece("b", "write_file", write_json({{"path", note}, {"content", "Milk"}}))}),
         model_says("Noted.")});
    agent.run("Note milk");
    EXPECT_EQ(read_file(note), "Milk");
}

TEST_F(OnTheOwnModel, AreOnlyTheRunsOfTheMainWindowAndTheirHelpers) {
    own.answers(model_says("Mine."));
    for (const std::string id : {"main:2", "sub:main-2:1.1:worker", "main", "copilot"}) {
        // In this list the ids with a 2 are exactly those that belong to the own model.
        const bool is_own = id.contains('2');
        if (!is_own) agent.model.says("Theirs.");
        EXPECT_EQ(agent.run("Hello", id).text, is_own ? "Mine." : "Theirs.") << id;
    }
    // With another chat model chosen, even a run that would otherwise go to the own model goes to
    // the backend's.
    ASSERT_TRUE(own.model.research_config_set({.chat_model = "gemini"}));
    agent.model.says("Theirs.");
    EXPECT_EQ(agent.run("Hello").text, "Theirs.");
}

TEST_F(OnTheOwnModel, AStepIsCutToTheContextWindowOrSaysThatItCannotBe) {
    own.answers(model_says("Fine."));
    const std::string task = "Count " + std::string(60'000, 'x') + " please";
    // The task alone has over 60,000 characters. Counting three bytes as a token, the smallest
    // window allows less than 24,576 bytes, so the task itself must be cut, and its end has to
    // survive.
    for (const std::uint32_t window : {32768u, 16384u, 8192u}) {
        own.set([&](ResearchConfig& config) { config.server_ctx = window; });
        EXPECT_EQ(agent.run(task).text, "Fine.");
        EXPECT_LT(write_json(own.chats().back()).size() / 3, window);
        EXPECT_THAT(own.chats().back()["messages"][1]["content"], HasSubstr("xxx please"));
    }
    ASSERT_TRUE(own.model.research_config_set({.context_tokens = 2048}));
    EXPECT_THAT(agent.run(task).text, HasSubstr("does not fit your model's 2k context window"));
    // Still the three chats of the loop: a step that cannot fit is never sent.
    EXPECT_EQ(own.chats().size(), 3u);
}

TEST_F(OnTheOwnModel, ASmallWindowLosesOldStepsButNoRefusal) {
    own.set([](ResearchConfig& config) { config.server_ctx = 8192; });
    ASSERT_TRUE(agent.guard_settings.guard_set({.deny = {"/forbidden"}}));
    const auto writes = [](const std::string& path, const std::string& content) {
        const Json arguments = {{"path", path}, {"content", content}};
        return event_stream({delta_event(
            {{"tool_calls",
              {{{"index", 0},
                {"function", {{"name", "write_file"}, {"arguments", write_json(arguments)}}}}}}})});
    };
    // The refused step comes first, and twelve files of 4000 characters follow, far more than a
    // window of 8192 tokens holds. The step itself is dropped, but the refusal must still be told,
    // or the model could try the same path again.
    std::vector<ServedResponse> answers = {writes("/forbidden/diary", "Dear diary")};
    for (int step = 0; step < 12; ++step)
        answers.push_back(
            writes(agent.backend.folder() / fmt::format("{}.txt", step), std::string(4000, 'x')));
    answers.push_back(model_says("Written."));
    answers_in_turn(answers);
    agent.run("Write all down");
    const std::string last = write_json(own.chats().back()["messages"]);
    EXPECT_THAT(last, Not(HasSubstr("Dear diary"))) << "that step is gone";
    EXPECT_THAT(last, HasSubstr("until the user allows it himself: write_file: /forbidden/diary"));
}

TEST_F(OnTheOwnModel, ARunInTroubleKeepsTheToolsThatItsTaskNeeds) {
    own.set([](ResearchConfig& config) { config.server_ctx = 32768; });
    const auto fails = model_says(R"(<tool_call>{"name":"read_file","arguments":{"path":"/nowhere"}})");
    answers_in_turn({fails, fails, model_says("No.")});
    agent.run("Write a playbook");
    EXPECT_THAT(write_json(own.chats().front()["tools"]), HasSubstr("\"create_skill\""));
    // The failed calls must not change which tools are offered.
    EXPECT_EQ(own.chats().back()["tools"], own.chats().front()["tools"]);
}

TEST_F(OnTheOwnModel, AStepIsTriedAgainUnlessThatCannotHelp) {
    // The first failure may pass and is tried again. The second would come back the same each
    // time, so the run ends there after two chats, with a message for the user.
    answers_in_turn({ScriptedBackend::reply("out of memory", 500),
                     ScriptedBackend::reply("does not support tools", 400)});
    EXPECT_THAT(agent.run("Hello").text, HasSubstr("Your model does not support tool calls"));
    EXPECT_EQ(own.chats().size(), 2u);
    EXPECT_THAT(agent.feed(), testing::Contains(HasSubstr("with your model: Your model answered HTTP 500")));
}

TEST_F(OnTheOwnModel, ATunnelThatFailsForAMomentCostsNoNewNotebook) {
    answers_in_turn({ScriptedBackend::reply("Bad gateway", 502), model_says("Still here.")});
    EXPECT_EQ(agent.run("Hello").text, "Still here.");
    // A 502 is answered by asking again, without pushing a notebook to Kaggle.
    EXPECT_TRUE(own.bodies_sent_to("/kaggle/kernels/push").empty());
}

TEST_F(OnTheOwnModel, AnotherModelMayAskItWhileTheUserAllowsThat) {
    own.answers(model_says("Forty-two."));
    agent.model.calls("ask_research_model", {{"prompt", "Why?"}, {"max_tokens", 10}}).says("It knows.");
    EXPECT_EQ(agent.run("Get a second opinion", "copilot").text, "It knows.");
    EXPECT_EQ(agent.model.results_in(1).at(0)["answer"], "Forty-two.");
    EXPECT_EQ(agent.model.results_in(1).at(0)["model"], "Huihui-Qwen3.8-27B-abliterated (quality)");
    // The 10 tokens asked for are raised to 64.
    EXPECT_EQ(own.chats().at(0)["max_tokens"], 64);
    EXPECT_THAT(write_json(agent.model.requests().at(0)["tools"]), HasSubstr("\"ask_research_model\""));

    ASSERT_TRUE(own.model.research_config_set({.agent_tool = false}));
    agent.model.calls("ask_research_model", {{"prompt", "Why?"}}).says("It may not.");
    agent.run("Get a second opinion", "copilot");
    // The first run made requests 0 and 1, so 2 is the first of this run. The tool is no longer
    // offered, and a model that calls it all the same gets an error without reaching the own
    // model.
    EXPECT_THAT(write_json(agent.model.requests().at(2)["tools"]), Not(HasSubstr("\"ask_research_model\"")));
    EXPECT_THAT(agent.model.results_in(3).at(0)["error"], HasSubstr("has not allowed"));
    EXPECT_EQ(own.chats().size(), 1u);
}

TEST_F(OnTheOwnModel, AChatKnowsWhatWasSaidAndIsFiled) {
    own.answers(model_says("<think>Hm.</think> Blue."));
    // The earlier messages come from the backend, and the chat has to put them before the new
    // question.
    agent.backend.on("GET /api/history/conversations/c1/messages",
                     R"({"messages":[{"id":"1","role":"user","content":"I like blue.","created_at":""}]})");
    OpenConversation open;
    const ChatReply reply = send_chat_to_own_model(own.model, agent.events, agent.history, open,
                                                   {agent.backend.user(), "c1"}, {"Which?", "data:"}, {})
                                .value();
    EXPECT_EQ(reply.text, "Blue.");
    EXPECT_EQ(reply.conversation_id, "c1") << "also when the backend does not take it";
    EXPECT_EQ(own.chats().at(0)["messages"][0]["content"], "I like blue.");
    // The own model gets no picture, only a note in the text that there was one.
    EXPECT_THAT(own.chats().at(0)["messages"][1]["content"], HasSubstr("Which?\n\n[An image was attached"));
    // The filing may still be under way when the reply is back, so the test waits for it.
    EXPECT_TRUE(eventually([&] { return agent.backend.last_request().body.contains(R"("task":"Which?")"); }));
}

} // namespace
} // namespace zizo
