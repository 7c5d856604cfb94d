/*
 * Plays both sides of a live session: the run works on a thread of its own, while the test thread
 * acts as the model's server and as the user. A typical test calls begun(), which starts the run,
 * accepts its setup and takes the task, then speaks or calls tools through a LiveLine and collects
 * the outcome with end(). Messages are read in the order in which the run sends them, and after a
 * lost connection the test asks the server for the next one. Limits and waiting times hang on a
 * clock that the test moves, so minutes pass without delay.
 */
#include "agent/live/live_mode.h"
#include "agent/live/protocol.h"
#include "agent/tools/pause.h"
#include "base/text.h"
#include "support/agent_at_work.h"
#include "support/scripted_live_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

namespace zizo {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::StartsWith;

// Both devices fail at once, so a session with voice has to take its path without sound. The
// overrides can be private because they are called through Audio.
class NoAudio : public Audio {
    Result<std::unique_ptr<Recording>> record(SoundSource, std::uint32_t, std::stop_token) override {
        return fail("No microphone found");
    }
    Result<std::unique_ptr<Playback>> play(std::uint32_t, std::stop_token) override {
        return fail("No speaker found");
    }
};

// Time passes only when the run pauses or the test says so.
class ALiveRun : public testing::Test {
protected:
    ALiveRun() {
        for (const char* name : {"click", "type_text", "web_search", "read_file", "delegate_to_browser"})
            agent.tools.add(name, [this, name](const ToolCallContext&, const ToolArguments& arguments) {
                // Noted before the outcome is decided, so done lists failed calls as well. A call
                // that is refused or skipped leaves no entry, which tells it apart from one that
                // was tried and failed.
                done.push_back(name);
                return arguments.flag("fails") ? tool_error("It broke.") : tool_ok(arguments.text("query"));
            });
    }
    // A future from std::async waits in its destructor until its thread has finished. Without the
    // cancelling, a test that returns early would hang there, waiting for a run that nobody ends.
    ~ALiveRun() { agent.runs.cancel_all_runs(); }

    // Needs a second thread because the session's result comes only at its end, and the test has
    // to answer as the server meanwhile. The task must be one that live_task_in accepts, since its
    // result is dereferenced.
    void start(std::string task = "/live tidy up") {
        reply = std::async(std::launch::async, [this, task] {
            return agent_run_live(services, open, open.begin_turn(agent.backend.user()),
                                  {.source = "main:1", .user = agent.backend.user(), .task = task},
                                  *live_task_in(task), {});
        });
    }
    // Returns once the task has arrived, so the test can go on with the model's first move. A task
    // given here has to come down to "tidy up", as "/live voice tidy up" does, or the expectation
    // below fails.
    LiveLine begun(std::string task = "/live tidy up") {
        start(std::move(task));
        LiveLine line = server.next_connection();
        line.accept_setup();
        EXPECT_THAT(line.next_text(), StartsWith("[TASK] tidy up\n"));
        return line;
    }
    // Waits for the run to finish. get() empties the future, so there can be one end() for each
    // start(). The prefix lets a single string stand for success and failure alike.
    std::string end() {
        const auto ended = reply.get();
        return ended ? ended->text : "failed: " + ended.error().sentence;
    }
    // The feed grows on another thread, so it is asked again and again instead of once.
    bool tells(std::string_view words) {
        return eventually([&] { return join(agent.feed(), "\n").contains(words); });
    }

    // The order of these members counts: agent takes the clock, server the agent's backend, and
    // services the agent's services and the audio, so each has to be declared after what it is
    // built from.
    HurriedClock clock;
    AgentAtWork agent{clock};
    ScriptedLiveServer server{agent.backend};
    NoAudio audio;
    LiveServices services{agent.services, audio};
    // Shared by all runs of one test, which makes them tasks of the same chat.
    OpenConversation open;
    // Filled without a lock while the run goes on, so the tests read it only after end().
    std::vector<std::string> done;
    // Declared last and so destroyed first: its destructor waits for the run while everything that
    // the run uses still exists.
    std::future<Result<ChatReply>> reply;
};

TEST(ALiveTask, BeginsWithItsWord) {
    // The word may be in capitals and is followed by a space or a line break, but not by a tab.
    // "voice" counts as the switch only when it is a whole word, so "voices" is a task; "/live
    // voice" is accepted here with an empty task.
    const std::pair<const char*, const char*> cases[] = {{" /LIVE  open it ", "open it"},
                                                         {"/live\nVoice\nopen it", "voice: open it"},
                                                         {"/live voices", "voices"},
                                                         {"/live voice", "voice: "},
                                                         {"/lively", "none"},
                                                         {"/live\tgo", "none"}};
    for (const auto& [typed, meant] : cases) {
        const auto task = live_task_in(typed);
        EXPECT_EQ(task ? (task->voice ? "voice: " : "") + task->text : "none", meant);
    }
}

// Each part is judged by itself: what has the wrong type or makes no sense is passed over, and the
// rest of the same message still counts.
TEST(ALiveServer, IsUnderstoodAsFarAsItMakesSense) {
    const LiveServerMessage message = live_parse_server_message(R"({"serverContent":{"interrupted":"true",
        "modelTurn":{"parts":[{"inlineData":{"data":"YQ=="},"text":"A"},{"text":"hm","thought":true},7,
                              {"inlineData":{"data":"Yg==","mimeType":"image/png"}},{"inlineData":{"data":"?"}}]},
        "outputTranscription":{"text":"B"}},"toolCall":{"functionCalls":[{"name":""},{"id":7,"name":"click"}]},
        "sessionResumptionUpdate":{"newHandle":"h","resumable":false}})");
    // Data without a mimeType is taken as audio. The part declared as an image and the one that is
    // not base64 are left out.
    EXPECT_THAT(message.audio, testing::ElementsAre("a"));
    // "A" comes from the model's turn and "B" from the transcription of its speech; the part
    // marked as a thought adds nothing.
    EXPECT_EQ(message.model_text, "AB");
    // "true" in quotes is not a boolean, and a handle that is not resumable is of no use for a
    // later connection.
    EXPECT_FALSE(message.interrupted || message.new_handle || message.user_text);
    // The call without a name is dropped. The other is kept although its id is a number and its
    // arguments are missing, which become an empty object.
    ASSERT_EQ(message.calls.size(), 1u);
    EXPECT_EQ(message.calls[0].args, Json::object());
}

TEST_F(ALiveRun, ShowsTheScreenBeforeTheTaskAndBeforeTheResultsOfActions) {
    start();
    LiveLine line = server.next_connection();
    const Json setup = line.accept_setup(), tools = setup["tools"][0]["functionDeclarations"];
    EXPECT_EQ(setup["model"], "models/realtime");
    EXPECT_FALSE(setup.contains("inputAudioTranscription"));
    // Of the five tools that the fixture adds, two are held back, so the fourth one declared here
    // does not come from its constructor.
    EXPECT_EQ(tools.size(), 4u) << "neither files nor a browser that is not linked";
    EXPECT_THAT(write_json(tools), HasSubstr("the latest video frame's"));
    // next() takes one message at a time, so this line and the following one prove the order:
    // first the picture, then the task.
    EXPECT_EQ(line.next()["realtimeInput"]["video"]["mimeType"], "image/jpeg");
    EXPECT_TRUE(line.next().contains("clientContent"));

    // No picture comes before this result, since a search changes nothing on the screen. Of the
    // 9000 characters 7800 are passed on, followed by the mark.
    line.call("web_search", {{"query", std::string(9000, 'x')}});
    EXPECT_EQ(line.next()["toolResponse"]["functionResponses"][0]["response"]["result"],
              std::string(7800, 'x') + "\n[... clipped for the live session]");
    // A click may change the screen, so the model gets a new picture before it learns the result.
    line.call("click", Json::object());
    EXPECT_TRUE(line.next().contains("realtimeInput"));
    EXPECT_TRUE(line.next().contains("toolResponse"));
    line.call("task_done", {{"summary", " No way. "}, {"success", false}});
    EXPECT_EQ(end(), "Could not finish: No way.");
    EXPECT_FALSE(agent.runs.is_active("main:1"));
}

TEST_F(ALiveRun, DoesNothingThatBuildsOnAFailedActionOrThatTheGuardForbids) {
    LiveLine line = begun();
    const Json fails = {{"fails", true}, {"query", "tea"}}, none = Json::object();
    // The results keep the order of the calls. The failed searches do not hold up the click, but
    // the failed click causes type_text to be skipped, as it would act on a screen that is not
    // what the model expects.
    line.calls({{"read_file", none},
                {"web_search", fails},
                {"web_search", fails},
                {"web_search", fails},
                {"click", fails},
                {"type_text", none}});
    const Json results = line.next_results();
    EXPECT_EQ(results[0]["error"], "read_file is not available in live mode.");
    // Index 2 is the second failure of the same search and index 3 the third, which is when the
    // hint appears.
    EXPECT_FALSE(results[2].contains("hint"));
    EXPECT_TRUE(results[3].contains("hint"));
    EXPECT_EQ(results[5]["skipped"], true);

    // While the user is busy at the computer a click is refused before it reaches the tool, and so
    // it is in read-only mode. That is why done holds a single click at the end.
    agent.desktop.user_is_idle = false;
    line.call("click", none);
    EXPECT_THAT(line.next_results()[0]["error"], HasSubstr("Wait a few seconds (wait tool)"));
    agent.desktop.user_is_idle = true;
    ASSERT_TRUE(agent.guard_settings.guard_set({.mode = "read_only"}));
    line.call("click", none);
    EXPECT_THAT(line.next_results()[0]["error"], testing::ContainsRegex("[Rr]ead-only"));

    agent.runs.cancel_run("main:1");
    // Eight calls were made, six count as actions and four reached a tool, so the number includes
    // actions that were refused.
    EXPECT_THAT(end(), StartsWith("failed: Live session stopped. 6 action(s) were taken; the last ones: ✗ "));
    EXPECT_THAT(done, testing::ElementsAre("web_search", "web_search", "web_search", "click"));
}

TEST_F(ALiveRun, TakesNoOtherWayAfterANo) {
    // With a wait of 0ms the question runs out at once, and no answer counts as a no.
    Confirmations nobody_answers(agent.events, 0ms);
    add_pause_tools(agent.tools, nobody_answers);
    LiveLine line = begun();
    line.call("request_confirmation", {{"message", "Send it?"}});
    EXPECT_THAT(line.next_results()[0]["result"], HasSubstr("Do not proceed"));
    // This connection gave no handle, so the next one knows nothing of the refusal unless the
    // task's text repeats it.
    line.close();
    LiveLine without_memory = server.next_connection();
    without_memory.accept_setup();
    EXPECT_THAT(without_memory.next_text(), HasSubstr("Not allowed, which holds until the user allows it "
                                                      "himself: request_confirmation: Send it?"));
    without_memory.call("click", Json::object());
    EXPECT_TRUE(eventually([&] {
        // One question comes from request_confirmation and one from the click: after the no, an
        // action is not carried out without asking.
        const auto asks = [](const std::string& line) { return line.starts_with("confirm "); };
        return std::ranges::count_if(agent.feed(), asks) == 2;
    })) << "the user is asked about the click too";
    agent.runs.cancel_run("main:1");
    // Waits for the run while nobody_answers, a local that the tools were set up with, still
    // exists.
    end();
    EXPECT_TRUE(done.empty());
}

TEST_F(ALiveRun, KeepsToWhatWasSaidInItsChatBeforeAndSoDoesTheNextTask) {
    const auto deletion_of = [](const char* path) {
        return std::vector<ChangedPath>{{path, ChangedPath::How::deleted}};
    };
    const auto invoices = deletion_of("/home/ann/Invoices/"), letters = deletion_of("/home/ann/Letters/");
    std::vector<bool> refused; // in the earlier task, the live session and the next task
    // Makes a tool that first notes whether deleting either folder is refused at that moment, and
    // then records the user's no to the given paths. The no is recorded for run_command but asked
    // about for delete_file, so it has to hold for the paths and not for one tool.
    const auto refuse = [&](const std::vector<ChangedPath>& paths) {
        return [&](const ToolCallContext& context, const ToolArguments&) {
            refused.push_back(context.mandate->refuses("delete_file", invoices));
            refused.push_back(context.mandate->refuses("delete_file", letters));
            context.mandate->was_answered("run_command: rm -r " + paths[0].path.string(), false, paths);
            return tool_ok("looked");
        };
    };
    agent.tools.add("read_file", refuse(invoices));
    agent.tools.add("click", refuse(letters));
    const auto run = [&](const char* task) {
        // The script is laid out before the run because agent_run works on this thread and returns
        // only when the task is done.
        agent.model.calls("read_file", {{"path", "a"}}).says("There is room.");
        return agent_run(agent.services, open, open.begin_turn(agent.backend.user()),
                         {.source = "main:1", .user = agent.backend.user(), .task = task}, {});
    };
    const Json said = {
        {"id", "1"}, {"role", "user"}, {"content", "Don't touch the invoices"}, {"created_at", ""}};
    agent.backend.on("GET /api/history/conversations/c7/messages", write_json({{"messages", {said}}}));
    // The log's answer names the conversation, c7, under which the history above is found.
    agent.backend.on("POST /api/agent/log", R"({"conversationId":"c7"})");
    ASSERT_TRUE(run("Make room"));

    start();
    LiveLine line = server.next_connection();
    line.accept_setup();
    EXPECT_THAT(line.next_text(),
                testing::AllOf(StartsWith("[TASK] tidy up\n"), HasSubstr("Don't touch the invoices"),
                               HasSubstr("Not allowed, which holds until the user allows it himself: "
                                         "run_command: rm -r /home/ann/Invoices/")));
    line.call("click", Json::object());
    line.next_results();
    line.call("task_done", {{"summary", "It is tidy."}});
    EXPECT_EQ(end(), "It is tidy.");

    ASSERT_TRUE(run("Which one is the longest?"));
    // In pairs of invoices and letters: the first task finds neither refused, the live session
    // finds the invoices refused, and the next task finds both, as the live session added the
    // letters.
    EXPECT_THAT(refused, testing::ElementsAre(false, false, true, false, true, true));
}

TEST_F(ALiveRun, HasNotDoneWhatWasNotAllowed) {
    Confirmations nobody_answers(agent.events, 0ms);
    add_pause_tools(agent.tools, nobody_answers);
    LiveLine line = begun();
    line.call("request_confirmation", {{"message", "Send it?"}});
    line.next_results();
    line.call("task_done", {{"summary", "It is sent."}});
    // The model claims success although its question got no yes, so the run adds the refusal below
    // the summary.
    EXPECT_THAT(end(), StartsWith("It is sent.\n\n> Not allowed: `"));
    EXPECT_TRUE(std::ranges::any_of(agent.events.told(), [](const auto& told) {
        const auto& [name, payload] = told;
        return payload.contains("fell_short");
    })) << "and no tick";
}

TEST_F(ALiveRun, HasLimitsForActionsAndForTime) {
    LiveLine line = begun();
    // Calls 0 to 299 are carried out and the one at index 300 is refused, yet the closing sentence
    // counts 301 actions.
    line.calls(std::vector(301, std::pair<std::string, Json>("web_search", {{"query", "tea"}})));
    EXPECT_THAT(line.next_results()[300]["error"], HasSubstr("action limit was reached"));
    clock.advance(29min);
    EXPECT_THAT(end(), StartsWith("failed: The live session reached its time limit. 301 action(s)"));
    EXPECT_EQ(done.size(), 300u);
}

TEST_F(ALiveRun, GoesOnAfterADropWithOrWithoutItsConversation) {
    LiveLine first = begun();
    first.call("type_text", {{"text", "Hi"}});
    first.next_results();
    EXPECT_TRUE(agent.runs.agent_steer("main:1", "Not in red!"));
    // The run waits on the test's clock, so the user's words are passed on once time has moved.
    clock.advance(1s);
    EXPECT_EQ(first.next_text(), "[USER UPDATE] Not in red!");
    first.close();

    // The first connection gave no handle, so the session starts afresh and the text has to carry
    // the task, what was done and what the user said since.
    LiveLine second = server.next_connection();
    EXPECT_EQ(second.accept_setup()["sessionResumption"], Json::object());
    EXPECT_THAT(second.next_text(),
                testing::ContainsRegex("TASK.*RECONNECTED.*Already done: ✓ .*Not in red!"));
    EXPECT_THAT(agent.feed().back(), HasSubstr("Live: watching your screen")) << "and reconnects no longer";
    second.gives_handle("h1");
    // The announcement alone makes the run change over to a new connection; the test does not
    // close this one.
    second.send({{"goAway", nullptr}});

    LiveLine third = server.next_connection();
    EXPECT_EQ(third.accept_setup()["sessionResumption"]["handle"], "h1");
    third.says("Hm.");
    EXPECT_THAT(third.next_text(), StartsWith("[ZIZO] Continue")) << "and not the task again";
    third.close();

    // Closed before its setup is accepted, as when the server no longer knows the handle. The run
    // then drops h1 and begins anew with the task.
    LiveLine forgetful = server.next_connection();
    forgetful.next("/setup");
    forgetful.close();

    LiveLine last = server.next_connection();
    EXPECT_EQ(last.accept_setup()["sessionResumption"], Json::object());
    EXPECT_THAT(last.next_text(), StartsWith("[TASK]"));
    // The fifth connection to be lost is the last one tried. The words quoted at the end were said
    // on the third, so they outlive the connections.
    last.close();
    EXPECT_THAT(end(),
                testing::MatchesRegex("failed: The live connection kept dropping .*Zizo last said: \"Hm.\""));
}

TEST_F(ALiveRun, GoesOnWithWhatWasSaidLast) {
    const auto hears = [](LiveLine& line, const char* words) {
        line.send({{"serverContent", {{"inputTranscription", {{"text", words}}}}}});
    };
    LiveLine first = begun("/live voice tidy up");
    hears(first, "Not on Monday!");
    first.gives_handle("h1");
    first.says("Then on Tuesday.");
    first.close();

    LiveLine second = server.next_connection();
    EXPECT_EQ(second.accept_setup()["sessionResumption"]["handle"], "h1");
    EXPECT_TRUE(second.next().contains("realtimeInput")); // or it may notice the end before it has heard all
    hears(second, "Nor on ");
    hears(second, "Tuesday!");
    second.close();

    // The second connection gave no handle of its own and h1 is not offered again, so the talk is
    // retold in the text. The two pieces "Nor on " and "Tuesday!" become one line.
    LiveLine third = server.next_connection();
    EXPECT_EQ(third.accept_setup()["sessionResumption"], Json::object());
    EXPECT_THAT(third.next_text(),
                HasSubstr("- User: Not on Monday!\n- You: Then on Tuesday.\n- User: Nor on Tuesday!"));
    third.call("task_done", {{"summary", "On Friday."}});
    EXPECT_EQ(end(), "On Friday.");
}

TEST_F(ALiveRun, TriesOnceMoreWithPlainerToolsWhenItsSetupIsRefused) {
    start();
    // Closing before the setup is accepted counts as a refusal. The second attempt leaves out
    // "behavior", and when that is refused too, the run gives up.
    for (const bool blocking : {true, false}) {
        LiveLine line = server.next_connection();
        EXPECT_EQ(line.next("/setup/tools/0/functionDeclarations/0").contains("behavior"), blocking);
        line.close();
    }
    EXPECT_THAT(end(), StartsWith("failed: "));
}

TEST_F(ALiveRun, NudgesASilentModelTwiceAndWaitsForAnswers) {
    LiveLine line = begun();
    line.says("Which folder?");
    // The answer must not be sent before the run is waiting for it, or it would not be tested as
    // an answer.
    ASSERT_TRUE(tells("Waiting for your answer"));
    ASSERT_TRUE(agent.runs.agent_steer("main:1", "The old one"));
    clock.advance(1s);
    EXPECT_EQ(line.next_text(), "[USER UPDATE] The old one");
    for (int nudge = 0; nudge < 2; ++nudge) {
        line.says("I will.");
        EXPECT_THAT(line.next_text(), StartsWith("[ZIZO]"));
    }
    // After two nudges a third turn without a tool call ends the run. The reply is the last text
    // with words in it, not the dots.
    line.says("...");
    EXPECT_EQ(end(), "I will.");
}

TEST_F(ALiveRun, WithVoiceGoesOnWithoutDevicesAndEndsWhenNobodyAnswers) {
    LiveLine line = begun("/live voice tidy up");
    // Read without waiting, because these notices are already in the feed when the task reaches
    // the server.
    EXPECT_THAT(agent.feed(),
                Contains("thinking No voice output (No speaker found) - answers appear as text."));
    EXPECT_THAT(agent.feed(), Contains(HasSubstr("Microphone unavailable (No microphone found)")));
    line.says("Here I am.");
    ASSERT_TRUE(tells("Waiting for your answer"));
    clock.advance(151s);
    EXPECT_EQ(end(), "Here I am. (No answer came, so the live session ended.)");
}

TEST_F(ALiveRun, SaysWhyItCannotBeginWithoutTellingItsToken) {
    // The switch for voice without a task is refused, and no connection is made for it.
    start("/live voice");
    EXPECT_THAT(end(), StartsWith("failed: Say what Zizo should do live"));
    // The address leads to no server of this test, so the connection fails while the token is at
    // hand, and the failure's sentence must not repeat it.
    agent.backend.on("POST /api/agent/live-token", R"({"token":"secret","wsUrl":"ws://127.0.0.1:9"})");
    start();
    EXPECT_THAT(end(), testing::AllOf(StartsWith("failed: Could not open the live session: "),
                                      testing::Not(HasSubstr("secret"))));
    agent.backend.on("POST /api/agent/live-token", "", 503);
    start();
    EXPECT_THAT(end(), StartsWith("failed: Live mode is not available"));
}

} // namespace
} // namespace zizo
