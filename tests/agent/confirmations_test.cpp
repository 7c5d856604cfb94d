/*
 * Checks how a question to the user blocks the run that asks until an answer, the time limit or a
 * reply in words settles it. Where an answer is to come, the request runs on a std::async thread,
 * while the test thread reads the question out of the recorded events and answers by the
 * request_id in it. The later tests reach the same Confirmations through tools: one that needs
 * consent to control a program, and the pause tools, whose waiting hangs on a clock that the test
 * moves.
 */
#include "agent/progress.h"
#include "agent/safety/confirmations.h"
#include "agent/tools/pause.h"
#include "support/eventually.h"
#include "support/recorded_shell.h"
#include "support/test_clock.h"
#include "support/tool_calls.h"

#include <gtest/gtest.h>

#include <future>

namespace zizo {

namespace {

// Waits until more than `number` events are told, since the asking thread may not be that far yet,
// then parses the JSON of that event. Counting starts at 0, so question(events, 1) is the second
// one told.
AgentProgress question(const RecordedEvents& events, std::size_t number = 0) {
    EXPECT_TRUE(eventually([&] { return events.told().size() > number; }));
    return read_json<AgentProgress>(events.told().at(number).second).value();
}

TEST(Confirmations, EachGetItsOwnAnswer) {
    RecordedEvents events;
    Confirmations confirmations(events);
    const auto ask = [&](const char* text) {
        return std::async(std::launch::async, [&, text] {
            return confirmations.request_user_confirmation("main", {text}, {"no"}, {});
        });
    };
    auto first = ask("first?");
    const AgentProgress first_question = question(events);
    // Asked only after the first question was seen, so that events 0 and 1 surely belong to first
    // and second.
    auto second = ask("second\u202E?");
    const AgentProgress second_question = question(events, 1);
    EXPECT_EQ(second_question.message, "second<U+202E>?") << "hidden from the user";

    EXPECT_FALSE(confirmations.agent_confirm("made-up", true));
    // The result tells whether a waiting question took the answer, not what the answer was: this
    // "no" gives true here and false to the one who asked. Answering the second question first
    // shows that the id decides, not the order.
    EXPECT_TRUE(confirmations.agent_confirm(*second_question.request_id, false));
    EXPECT_FALSE(second.get());
    EXPECT_TRUE(confirmations.agent_confirm(*first_question.request_id, true));
    EXPECT_TRUE(first.get());
    EXPECT_FALSE(confirmations.agent_confirm(*first_question.request_id, true));
}

TEST(Confirmations, EndAsANoWithoutAnAnswer) {
    RecordedEvents events;
    Confirmations confirmations(events, 1ms);
    EXPECT_EQ(confirmations.request_user_confirmation("main", {"?"}, {"no"}, {}).error().sentence, "no");
    // The timed-out question still stands in the events, so its id can be read, but a late "yes"
    // finds nobody waiting.
    EXPECT_FALSE(confirmations.agent_confirm(*question(events).request_id, true));
}

TEST(Confirmations, AreNoLongerWaitedForWhenTheUserAnswersInWords) {
    RecordedEvents events;
    Confirmations confirmations(events);
    std::map<std::string, std::future<Result<>>> answers;
    for (const char* run : {"main:1", "sub:main-1:1.1:worker", "main:2"}) {
        answers[run] = std::async(std::launch::async, [&, run] {
            return confirmations.request_user_confirmation(run, {"Delete them?"}, {"no"}, {});
        });
        // Waiting here keeps the events in the order of the loop; the last check relies on number
        // 2 being that of main:2.
        question(events, answers.size() - 1);
    }
    // Settles the question of main:1 and that of the sub-run whose name carries main-1, while
    // main:2 goes on waiting.
    confirmations.answer_in_words("main:1");
    for (const char* run : {"main:1", "sub:main-1:1.1:worker"})
        EXPECT_EQ(answers[run].get().error().sentence.substr(0, 43),
                  "Not performed: the user answered in words, ");
    EXPECT_TRUE(confirmations.agent_confirm(*question(events, 2).request_id, true));
    EXPECT_TRUE(answers["main:2"].get());
}

TEST(AppControl, IsAskedForOnceInATask) {
    RecordedEvents events;
    Confirmations confirmations(events);
    ToolCalls run;
    bool approves = false;
    run.tools.add({"act"}, Effect::none, [&](const ToolCallContext& context, const ToolArguments& args) {
        const auto consent =
            confirmations.ensure_app_control_consent(context, args.text("program"), args.text("title"));
        return consent ? tool_ok("done") : tool_error(consent.error().sentence);
    });
    // Answers whatever question the call raises with `approves`. `asked` is the count of events
    // before the call, and so the index of the next one; a call that asks nothing just ends the
    // loop.
    const auto act = [&](const char* program, const char* title) {
        const std::size_t asked = events.told().size();
        auto outcome = std::async(std::launch::async,
                                  [&] { return run.call("act", {{"program", program}, {"title", title}}); });
        while (outcome.wait_for(1ms) != std::future_status::ready)
            if (events.told().size() > asked)
                confirmations.agent_confirm(*question(events, asked).request_id, approves);
        return outcome.get().text;
    };
    EXPECT_EQ(act("Gedit", "a.txt"),
              "error: Denied: the user has not approved Zizo controlling \"Gedit\" for this task.");
    EXPECT_EQ(question(events).message, "First action on \"a.txt (Gedit)\" this task - let Zizo control it?");
    approves = true;
    // The earlier refusal isn't kept, so the program is asked about again; a blank title is left
    // out of the question.
    EXPECT_EQ(act("gedit", " "), "done");
    EXPECT_EQ(question(events, 1).message, "First action on \"gedit\" this task - let Zizo control it?");
    EXPECT_EQ(act(" GEDIT ", ""), "done");
    EXPECT_EQ(events.told().size(), 2u);

    // With a blank program the title tells them apart: x asks, x again doesn't, y asks, which
    // makes 2 + 2 = 4 events.
    for (const char* title : {"x", "x", "y"})
        EXPECT_EQ(act(" ", title), "done");
    EXPECT_EQ(question(events, 2).subject, "x (an unknown program)");
    EXPECT_EQ(events.told().size(), 4u);
}

TEST(PauseTools, WaitAsLongAsTheyMay) {
    RecordedEvents events;
    Confirmations confirmations(events, 1ms);
    TestClock clock;
    ToolCalls run;
    add_pause_tools(run.tools, confirmations, clock);
    // Stops 1 ms short of the expected duration to see that the tool still sleeps, then goes the
    // last step. With 0 ms it must not wait for a sleeper, as none would come.
    const auto wait = [&](const Json& seconds, Milliseconds duration) {
        auto outcome =
            std::async(std::launch::async, [&] { return run.call("wait", {{"seconds", seconds}}); });
        if (duration > 0ms) {
            EXPECT_TRUE(eventually([&] { return clock.sleepers() == 1; }));
            clock.advance(duration - 1ms);
            EXPECT_EQ(clock.sleepers(), 1u);
            clock.advance(1ms);
        }
        return outcome.get().text;
    };
    // 30 is cut to 15 seconds and -2 raised to 0; 2.34 is waited in full and only told as 2.3; a
    // number in quotes isn't read and gives 1 second.
    EXPECT_EQ(wait(30, 15s), "Waited 15.0s.");
    EXPECT_EQ(wait(-2, 0ms), "Waited 0.0s.");
    EXPECT_EQ(wait(2.34, 2340ms), "Waited 2.3s.");
    EXPECT_EQ(wait("5", 1s), "Waited 1.0s.");

    EXPECT_TRUE(run.call("request_confirmation", {{"message", " "}}).failed()) << "nobody can answer that";
    const ToolOutcome asked = run.call("request_confirmation", {{"message", "Send it?"}});
    EXPECT_EQ(asked.text.substr(0, 21), "The user clicked Deny");
    EXPECT_EQ(question(events).message, "Send it?");

    run.stop.request_stop();
    EXPECT_EQ(wait(10, 0ms), "error: Stopped.");
}

} // namespace

} // namespace zizo
