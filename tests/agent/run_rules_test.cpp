/*
 * Checks the rules that steer a run of the agent, with no model and no backend at work: how its
 * conversation is kept small, when it has to stop, how a model's arguments are repaired and which
 * hints it gets. Conversation tests build turns, apply an operation and compare the JSON that
 * would be sent. Tests of the watch report a step, its calls and their outcomes in that order, on
 * a clock that they can move on, and then ask for a warning or a reason to stop. The other tests
 * are mainly tables of an input and its expected result.
 */
#include "agent/run/calls/hints.h"
#include "agent/run/calls/phase_summary.h"
#include "agent/run/calls/progress_watch.h"
#include "agent/run/calls/tool_arguments.h"
#include "agent/run/prompt/conversation.h"
#include "agent/run/prompt/instructions.h"
#include "agent/run/prompt/phrases.h"
#include "agent/run/prompt/tool_focus.h"
#include "agent/run/prompt/video_link.h"
#include "agent/state/project.h"
#include "support/agent_at_work.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The conversation hands out its JSON in pieces. They are joined and parsed here, so the tests
// compare structure and do not depend on where one piece ends and the next begins.
Json sent(const Conversation& conversation) {
    std::string text;
    for (const std::string_view piece : conversation.pieces())
        text += piece;
    return parse_json(text).value();
}

// The part that carries a tool's result back to the model. The name is fixed, so what the trimming
// tests see depends on the response alone.
Json result(Json response) {
    return {{"functionResponse", {{"name", "run_command"}, {"response", std::move(response)}}}};
}

Json picture(std::string_view data) { return {{"inlineData", {{"mimeType", "image/jpeg"}, {"data", data}}}}; }

// A run that has had so many steps, each with a result of that size.
Conversation conversation_of(int steps, std::size_t size = 10) {
    Conversation conversation("the task");
    // Turn 0 is the task, and each step adds a model turn and a user turn behind it, which makes 1
    // + 2 * steps turns. The tests below find turns by index and rely on this layout.
    for (int step = 1; step <= steps; ++step) {
        conversation.add_model_turn({Json{{"text", fmt::format("step {}", step)}}});
        conversation.add_user_turn({result({{"result", std::string(size, 'x')}})});
    }
    return conversation;
}

// A note joins the user's turn when that is the last one, and opens a new user turn after a model
// turn, so roles keep alternating. The thought goes back with its signature and all other fields
// as they came.
TEST(AConversation, JoinsNotesToTheUsersTurn) {
    Conversation conversation("task");
    conversation.add_note("more");
    const Json thought = {{"text", "hm"}, {"thought", true}, {"signature", "7f"}};
    conversation.add_model_turn({thought});
    conversation.add_note("go on");
    EXPECT_EQ(sent(conversation),
              Json({{{"role", "user"}, {"parts", {{{"text", "task"}}, {{"text", "more"}}}}},
                    {{"role", "model"}, {"parts", {thought}}},
                    {{"role", "user"}, {"parts", {{{"text", "go on"}}}}}}));
}

TEST(AConversation, ShortensOldResults) {
    struct Case {
        Json before, after;
    };
    const std::string long_text(2000, 'x'),
        saved = "/tmp/vedid-av-agent-spill/cmd-1f.txt",
        note = "older result shortened to save space - re-run the tool if "
               "you need it in full";
    // A shortened text has 600 characters with the ellipsis: 599 + 1 for the error, 4 + 595 + 1
    // where `bad` and its line break come first, 9 + 590 + 1 behind the nine characters of
    // `{"deep":"`. Stderr goes before stdout, since it tells more about a failure. The path of a
    // saved output is kept as `full_output`, so that the whole text can still be found, and
    // run_status goes even from a short result.
    const Case cases[] = {
        {{{"result", "short"}, {"run_status", 1}}, {{"result", "short"}}},
        {{{"error", long_text}, {"path", "a"}}, {{"error", std::string(599, 'x') + "…"}, {"trimmed", true}}},
        {{{"stdout", " " + long_text}, {"stderr", "bad\n"}},
         {{"result_preview", "bad\n" + std::string(595, 'x') + "…"}, {"trimmed", note}}},
        {{{"result", {{"deep", long_text}}}},
         {{"result_preview", "{\"deep\":\"" + std::string(590, 'x') + "…"}, {"trimmed", note}}},
        {{{"text", long_text + " saved to " + saved + " - read_file it"}},
         {{"result_preview", "{\"text\":\"" + std::string(590, 'x') + "…"}, {"full_output", {saved}}}},
    };
    for (const Case& expected : cases) {
        // The same result stands in turn 1 and in turn 3, and one result is to be kept whole: only
        // turn 1 may change. Trimming twice shows that a result which is already short is not cut
        // or marked a second time.
        Conversation conversation("task");
        conversation.add_user_turn({result(expected.before)});
        conversation.add_model_turn({Json{{"text", "m"}}});
        conversation.add_user_turn({result(expected.before)});
        conversation.trim_results(1);
        conversation.trim_results(1);
        const Json turns = sent(conversation);
        EXPECT_EQ(turns[1]["parts"][0], result(expected.after));
        EXPECT_EQ(turns[3]["parts"][0], result(expected.before));
    }
}

TEST(AConversation, ChangesNothingEarlyUntilThatSavesEnough) {
    Conversation conversation = conversation_of(4, 2000);
    // Tells whether trimming changed anything when it has to be worth so many characters. The
    // three older results hold 6000 together and keep a preview of themselves, so 6000 cannot be
    // saved, but 3000 can.
    const auto trims = [&](std::size_t worth) {
        const Json before = sent(conversation);
        conversation.trim_results(1, worth);
        return sent(conversation) != before;
    };
    EXPECT_FALSE(trims(6000));
    EXPECT_TRUE(trims(3000));

    for (const char* seen : {"first", "second", "third"})
        conversation.add_screenshot(picture(seen));
    // With one picture to keep, two of the three could go. That is too few when at least three
    // have to go at once, and enough when two do. Changing early turns rarely leaves more of the
    // request as it was before.
    conversation.drop_old_screenshots(1, 3);
    EXPECT_THAT(write_json(sent(conversation)), HasSubstr("first"));
    conversation.drop_old_screenshots(1, 2);
    EXPECT_THAT(write_json(sent(conversation)), AllOf(Not(HasSubstr("second")), HasSubstr("third")));
}

TEST(AConversation, KeepsTheNewestScreenshotsAndAllThatTheUserAttached) {
    Conversation conversation("task");
    conversation.add_screenshot(picture("first"));
    conversation.add_attachment(picture("mine"));
    conversation.add_model_turn({Json{{"text", "m"}}});
    conversation.add_user_turn({picture("second"), picture("third")});
    // Two pictures are kept, counted from the end, so `first` goes. A text takes its place at the
    // same index, and the attachment behind it neither moves nor counts as a screenshot.
    conversation.drop_old_screenshots(2);
    const Json turns = sent(conversation);
    EXPECT_EQ(turns[0]["parts"][1]["text"], "[earlier screenshot omitted to keep the request small]");
    EXPECT_EQ(turns[0]["parts"][2], picture("mine"));
    EXPECT_EQ(turns[2]["parts"], Json({picture("second"), picture("third")}));
}

TEST(AConversation, PutsANoteInThePlaceOfEarlySteps) {
    struct Case {
        int steps;
        std::size_t size;
        bool force;
        int kept; // 0: nothing changes
    };
    // Eight steps are kept, however large they are. Twelve are compacted at 10,000 characters each
    // but not at 100, and twenty-one for their number alone. When forced, four steps are kept, so
    // four change nothing and five lose one.
    for (const Case& expected : {Case{8, 50'000, false, 0},
                                 {12, 100, false, 0},
                                 {12, 10'000, false, 8},
                                 {21, 10, false, 8},
                                 {4, 10, true, 0},
                                 {5, 10, true, 4}}) {
        Conversation conversation = conversation_of(expected.steps, expected.size);
        EXPECT_EQ(conversation.compact("the summary", expected.force), expected.kept > 0);
        const Json turns = sent(conversation);
        EXPECT_EQ(turns.size(), 1u + 2 * std::size_t(expected.kept > 0 ? expected.kept : expected.steps));
        // The cut falls between two steps. If it fell inside one, the task would be followed by a
        // result whose call is gone.
        EXPECT_EQ(turns[1]["role"], "model");
    }

    // The first note leaves eight steps and the forced one leaves four. The second text replaces
    // the first instead of standing beside it, so the task's turn has two parts however often a
    // run is compacted.
    Conversation conversation = conversation_of(21);
    conversation.compact("first");
    conversation.compact("second", true);
    const Json task = sent(conversation)[0]["parts"];
    ASSERT_EQ(task.size(), 2u);
    EXPECT_THAT(task[1]["text"].get<std::string>(),
                AllOf(StartsWith("[EARLIER WORK - compacted to save space."), HasSubstr("]\nsecond")));
}

// ---- How long a run may go on

class TheWatchOverARun : public testing::Test {
protected:
    // One step with one call.
    void step(const ToolCall& call, std::optional<Json> result) {
        // The order of a real step. An empty result stands for a call that failed, and the step is
        // closed in both cases, since idle steps are counted when it ends.
        watch.begin_step();
        watch.begin_call(call);
        if (result)
            watch.call_succeeded({.data = *result});
        else
            watch.call_failed();
        watch.end_step();
    }
    void steps(int count, bool with_progress) {
        // The path is new in each call, with or without progress; only the result says whether
        // anything was learned. `seen_` runs on from one call of this method to the next, so no
        // earlier result comes again by chance.
        for (int i = 0; i < count; ++i, ++seen_)
            step({"read_file", {{"path", seen_}}}, {{{"result", with_progress ? seen_ : -1}}});
    }

    // Stands before the watch, which is built with it. Moving this clock on is how a test lets
    // half an hour pass.
    HurriedClock clock;
    ProgressWatch watch{false, clock};

private:
    int seen_ = 0;
};

TEST_F(TheWatchOverARun, LetsItGoOnForAsLongAsItGetsSomewhere) {
    for (const std::uint64_t budget : {55u, 70u, 85u, 100u, 115u, 120u}) {
        // Uses up the steps that are left and then asks for more. The budget grows by 15, from 55
        // to 115, and the last time by 5, because 120 is the most.
        steps(int(watch.budget() - watch.steps()), true);
        EXPECT_TRUE(watch.check_limits().budget_grew);
        EXPECT_EQ(watch.budget(), budget);
    }
    EXPECT_FALSE(watch.can_grow());
    // These five lead from step 115 to step 120. A granted step lifts the limit once more, so that
    // the run can still answer words that came at its very end.
    steps(5, true);
    EXPECT_EQ(watch.check_limits().reason_to_stop, "it reached the maximum of 120 steps");
    watch.grant_a_step();
    EXPECT_EQ(watch.check_limits().reason_to_stop, std::nullopt) << "the user has just said something";
}

TEST_F(TheWatchOverARun, EndsWhatLeadsNowhere) {
    steps(25, true);
    // The first result of -1 is itself new and counts as progress. Five such steps are therefore
    // four idle ones, seven are six and bring the warning, and the thirteenth is the twelfth idle
    // one that ends the run.
    steps(5, false);
    EXPECT_FALSE(watch.is_struggling());
    steps(2, false);
    EXPECT_THAT(watch.warning().value_or(""), StartsWith("No progress in the last 6 steps"));
    steps(5, false);
    EXPECT_FALSE(watch.reason_to_stop());
    steps(1, false);
    EXPECT_EQ(watch.reason_to_stop(), "the last 12 steps made no visible progress (it looks stuck)");
    // The limit of time is looked at in check_limits and is named there even though the run is
    // stuck as well.
    clock.advance(30min);
    EXPECT_EQ(watch.check_limits().reason_to_stop, "it has been running for 30 minutes");
}

TEST_F(TheWatchOverARun, LeavesASlowModelItsTime) {
    for (int answer = 0; answer < 10; ++answer) {
        clock.advance(5min);
        watch.model_answered(5min);
    }
    // Fifty minutes have passed, all of them waiting for the model, and the limit of 30 does not
    // apply to them in full. The 25 minutes that follow are below 30 by themselves, so a part of
    // the model's time does count in the end. The sentence names the whole time.
    EXPECT_EQ(watch.check_limits().reason_to_stop, std::nullopt);
    clock.advance(25min);
    EXPECT_EQ(watch.check_limits().reason_to_stop, "it has been running for 75 minutes");
}

TEST_F(TheWatchOverARun, CountsRepetitionsAnewAfterEachChange) {
    const ToolCall knock{"press_key", {{"keys", "enter"}}}, write{"write_file", {{"path", "a"}}};
    // Reports one call that succeeds with the same answer each time and tells whether the watch
    // now warns. The third equal call in a row does. Writing a file may change what a key does, so
    // the two knocks after it count from one again.
    const auto warnings = [&](const ToolCall& call) {
        watch.begin_step();
        watch.begin_call(call);
        watch.call_succeeded({.data = {{"result", "ok"}}});
        return watch.warning().has_value();
    };
    EXPECT_FALSE(warnings(knock) || warnings(knock));
    EXPECT_TRUE(warnings(knock));
    EXPECT_FALSE(warnings(write));
    EXPECT_FALSE(warnings(knock) || warnings(knock));
    for (int i = 0; i < 9; ++i)
        EXPECT_FALSE(warnings({"wait", {{"seconds", 1}}})) << "waiting is no repetition";
}

TEST_F(TheWatchOverARun, LetsWorkThatSucceedsGoOn) {
    struct Case {
        const char* what;
        ToolCall call;
        ToolOutcome outcome;
        bool goes_on;
    };
    // Equal results alone do not show that a run is stuck. An outcome that says it changed
    // something, or that it still waits for a running job, lets the run go on. The same answers
    // without these marks end it.
    const Case cases[] = {
        {"fields that are filled in",
         {"set_value", {{"id", 1}}},
         {.data = {{"result", "ok"}}, .changed = true},
         true},
        {"edits undone step by step",
         {"undo_edit", Json::object()},
         {.data = {{"undone", true}}, .changed = true},
         true},
        {"a silent build that is followed",
         {"job_read", {{"job_id", "j1"}}},
         {.data = {{"running", true}, {"output", "(no new output)"}}, .still_waiting = true},
         true},
        {"a file that is the same each time",
         {"write_file", {{"path", "a"}}},
         {.data = {{"result", "ok"}}, .changed = false},
         false},
        {"a job that has ended",
         {"job_read", {{"job_id", "j1"}}},
         {.data = {{"running", false}, {"output", "(no new output)"}}},
         false},
    };
    for (const auto& [what, call, outcome, goes_on] : cases) {
        // Each case has its own watch, which hides the fixture's, so that no idle step is carried
        // over. Thirty steps are well beyond the twelve idle ones that end a run.
        ProgressWatch watch(false, clock);
        for (int i = 0; i < 30 && !watch.reason_to_stop(); ++i) {
            watch.begin_step();
            watch.begin_call(call);
            watch.call_succeeded(outcome);
            EXPECT_FALSE(goes_on && watch.warning()) << what;
            watch.end_step();
        }
        EXPECT_EQ(!watch.reason_to_stop(), goes_on) << what;
    }
}

TEST_F(TheWatchOverARun, SeesThatACommandOnlyRepeatsItself) {
    // Gives the number of the step at which the watch ended the run, or 0 if it went on for all
    // 30. The duration differs in each result and must not pass for news.
    const auto steps_until_stopped = [&](auto command, auto output) {
        ProgressWatch watch(false, clock);
        for (int i = 1; i <= 30; ++i) {
            watch.begin_step();
            watch.begin_call({"run_command", {{"command", command(i)}}});
            watch.call_succeeded({.data = {{"ok", true}, {"stdout", output(i)}, {"duration_ms", 100 + i}}});
            watch.end_step();
            if (watch.reason_to_stop()) return i;
        }
        return 0;
    };
    const auto same = [](int) { return std::string("npm test"); };
    const auto other = [](int i) { return fmt::format("mv {0}.txt old/{0}.txt", i); };
    const auto silent = [](int) { return std::string(); };
    // For step 1 this reads `1 passed in 1.1s at 12:30:11` with a file name that ends in 1.
    // Durations, times of day and the long hexadecimal name are left out of the comparison, but a
    // plain number such as the count of copied files is news. The count of passed tests also
    // differs here, and yet the run ends at step 7.
    const auto timed = [](int i) {
        return fmt::format("1 passed in {}.{}s at 12:30:{}, all in /tmp/cmd-{:032x}.txt", i, i, 10 + i, i);
    };
    EXPECT_EQ(steps_until_stopped(same, silent), 7);
    EXPECT_EQ(steps_until_stopped(same, timed), 7);
    EXPECT_EQ(steps_until_stopped(other, silent), 0);
    EXPECT_EQ(steps_until_stopped(same, [](int i) { return fmt::format("{} files copied", i); }), 0);
}

TEST_F(TheWatchOverARun, CountsWhatIsSentInOneGoOnce) {
    // Calls of one reply were all sent before the model saw any answer, so ten failures in it show
    // no more than one. Here eighteen calls fail in two steps, and the run may go on.
    watch.begin_step();
    for (int i = 0; i < 10; ++i) { // two files were left to restore
        watch.begin_call({"undo_edit", Json::object()});
        i < 2 ? watch.call_succeeded({.changed = true}) : watch.call_failed();
    }
    watch.end_step();
    watch.begin_step();
    for (int i = 0; i < 10; ++i) {
        watch.begin_call({"undo_edit", Json::object()});
        watch.call_failed();
    }
    watch.end_step();
    EXPECT_EQ(watch.reason_to_stop(), std::nullopt);
}

TEST_F(TheWatchOverARun, CountsAKeyOnceForEachPicture) {
    // Draws a white screen with a black bar, 14 pixels wide for each digit, from column 20 on. No
    // digit leaves it white.
    const auto screen_with = [](int digits) {
        Pixels pixels({400, 100});
        // Fills all rows at once, which works because they lie in memory one behind the other.
        std::fill_n(pixels.row(0), pixels.count(), 0xffffffu);
        for (std::int32_t y = 40; y < 60; ++y)
            std::fill_n(pixels.row(y) + 20, 14 * digits, 0u);
        return Picture{pixels, {}, {}};
    };
    const ToolCall key{"press_key", {{"keys", "8"}}};
    for (int step = 0; step < 12;
         ++step) { // a calculator shows one digit more after each step, and then no more
        watch.begin_step();
        for (int i = 0; i < 8; ++i) {
            watch.begin_call(key);
            watch.call_succeeded({.data = {{"result", "ok"}}});
            // Step 5 draws the last new digit, so steps 6, 7 and 8 press the key at an unchanged
            // picture. The third of them brings the warning and the sixth, step 11, the end. The
            // eight presses within a step share one picture and count once.
            EXPECT_EQ(watch.warning().has_value(), step >= 8) << step;
        }
        watch.see_screen(screen_with(std::min(step, 5)));
        watch.end_step();
        EXPECT_EQ(watch.reason_to_stop().has_value(), step == 11) << step;
    }
}

// ---- What a model means

TEST(ToolArguments, AreRepaired) {
    struct Case {
        std::string_view tool;
        Json given, repaired;
    };
    // Another name is accepted for an argument that is absent or null, and stays where the right
    // name is given too. Values are turned into the type that the tool declares, but only if
    // nothing is lost: `30.0` becomes 30, and `3s` stays a text. A command given as a list is
    // joined and quoted, unless it is a shell with its script, which is taken out. Tools that are
    // not built in keep their names, and arguments that are no object are left alone.
    const Case cases[] = {
        {"read_file", {{"file_path", "a"}}, {{"path", "a"}}},
        {"read_file", {{"path", nullptr}, {"filename", "a"}}, {{"path", "a"}}},
        {"write_file", {{"text", "a"}, {"mode", "append"}}, {{"content", "a"}, {"append", true}}},
        {"write_file", {{"text", "a"}, {"mode", "a"}}, {{"content", "a"}, {"append", true}}},
        {"read_file", {{"file", "a"}, {"filepath", "b"}}, {{"path", "b"}, {"file", "a"}}},
        {"write_file", {{"path", "a"}, {"file_path", "b"}}, {{"path", "a"}, {"file_path", "b"}}},
        {"edit_file",
         {{"filePath", "a"}, {"oldString", "b"}, {"newText", "c"}},
         {{"path", "a"}, {"old_text", "b"}, {"new_text", "c"}}},
        {"read_file",
         {{"path", "a"}, {"limit", " 30.0 "}, {"offset", "3s"}},
         {{"path", "a"}, {"limit", 30}, {"offset", "3s"}}},
        {"run_command", {{"cmd", "ls"}, {"background", "Yes"}}, {{"command", "ls"}, {"background", true}}},
        {"run_command",
         {{"command", "ls"}, {"timeout", "1e2"}},
         {{"command", "ls"}, {"timeout_seconds", 100}}},
        {"run_command", {{"command", {"bash", "-lc", "ls | wc"}}}, {{"command", "ls | wc"}}},
        {"run_command", {{"command", {"ssh", "nuc", "ls"}}}, {{"command", "ssh nuc ls"}}},
        {"run_command", {{"command", {"ls", "-l", "a b"}}}, {{"command", "ls -l 'a b'"}}},
        {"edit_file", {{"old_text", 3000}, {"new", 80.5}}, {{"old_text", "3000"}, {"new_text", "80.5"}}},
        {"update_plan", {{"steps", "[\"a\"]"}}, {{"plan", {"a"}}}},
        {"update_plan", {{"plan", "{\"a\":1}"}}, {{"plan", "{\"a\":1}"}}},
        {"mcp__x__y", {{"file_path", "1"}}, {{"file_path", "1"}}},
        {"read_file", "a", "a"},
    };
    for (const Case& expected : cases)
        EXPECT_EQ(check_tool_args(tool_record(expected.tool), expected.given), expected.repaired)
            << expected.given;

    // A tool of another server brings its own schema, and its declared types are enough to turn
    // `no` into false.
    ToolRecord of_server;
    of_server.declaration.parameters = {{"properties", {{"notify_guests", {{"type", "boolean"}}}}}};
    EXPECT_EQ(check_tool_args(of_server, {{"notify_guests", "no"}}), Json({{"notify_guests", false}}));
}

TEST(StepLabels, NameWhatACallDoes) {
    // A label must come out for odd arguments too. A coordinate that is no whole number shows as
    // 0, tasks that are no list count as one, and a job named `{}` is not taken for a placeholder.
    // Long text ends after 60 characters.
    const std::tuple<std::string_view, Json, std::string> cases[] = {
        {"read_file", {{"path", "/a"}}, "Reading /a"},
        {"click", {{"x", 500}, {"y", 250.7}}, "Clicking (500, 0)"},
        {"wait", {{"seconds", 1.5}}, "Waiting 1.5s"},
        {"spawn_agents", {{"tasks", {1, 2, 3}}}, "Running 3 sub-agent(s) in parallel"},
        {"spawn_agents", "x", "Running 1 sub-agent(s) in parallel"},
        {"undo_edit", Json::object(), "Undoing the last change to a file"},
        {"job_write", {{"job_id", "{}"}, {"input", "y"}}, "Typing into job {}: y"},
        {"type_text",
         {{"text", std::string(100, 'a')}},
         "Typing: " + std::string(60, 'a') + "\n…[truncated, 100 chars total]"},
        {"find_elements", Json::object(), "find_elements"},
    };
    for (const auto& [tool, args, label] : cases)
        EXPECT_EQ((ToolCall{std::string(tool), args}.label()), label);
}

TEST(TheToolsOfATask, AreThoseThatItProbablyNeeds) {
    Json all = Json::array();
    for (int i = 0; i < 40; ++i)
        all.push_back({{"name", "mcp__server__" + std::to_string(i)}});
    all.push_back({{"name", "run_command"}});
    all.push_back({{"name", "watch_video"}});
    // Looks at `all` by reference, so the same question can be asked again after tools were added
    // or taken away. The folder named `/video` must not count, since it says where the work is and
    // not what it is.
    const auto offers_videos = [&](std::string_view task) {
        return write_json(focused_tools(task, all)).contains("watch_video");
    };
    EXPECT_FALSE(offers_videos("[Project folder: /video] Fix the build"));
    EXPECT_TRUE(offers_videos("What does it say in https://youtu.be/x?"));
    all.push_back({{"name", "delegate_to_browser"}});
    for (const bool linked : {false, true})
        EXPECT_EQ(write_json(focused_tools("Book a table", all, linked)).contains("delegate_to_browser"),
                  linked);
    // Of 43 tools 13 are left. Then nothing is sorted out, and the video tool is offered for a
    // task that has nothing to do with videos.
    all.erase(all.begin(), all.begin() + 30);
    EXPECT_TRUE(offers_videos("Fix the build")) << "so few that all fit";
}

TEST(WordsOfPeople, AreFoundWhateverTheirCaseAndPunctuation) {
    // The key is lower case, with punctuation turned into single spaces and one space at each end.
    // Because of these spaces a phrase is found as whole words: `cargo one` does not contain `go
    // on`, nor `makefile` the word `make`.
    EXPECT_EQ(text_match_key(""), " ");
    EXPECT_EQ(text_match_key("Let\u2019s GO on…ÉTÉ 2!"), " let's go on été 2 ");
    constexpr std::string_view phrases[] = {"go on", "make"};
    EXPECT_TRUE(contains_any_phrase(text_match_key("so, go on."), phrases));
    EXPECT_FALSE(contains_any_phrase(text_match_key("cargo one, makefile"), phrases));
    // Two letters in a row make a word. Single letters, digits and signs do not.
    EXPECT_TRUE(has_real_word("1. ok"));
    EXPECT_FALSE(has_real_word("a 1 b …"));
}

TEST(AProject, IsNamedBeforeTheTask) {
    // The tag counts only at the beginning, closed and with a folder in it. Folder names may hold
    // brackets and double hyphens, so the end is not simply the first `]`: in `/home/ann/a]b` the
    // bracket belongs to the name. A single hyphen or a long dash between spaces begins the
    // explanation.
    const std::pair<std::string_view, std::optional<std::string>> cases[] = {
        {" [Project folder: /home/ann/shop - work inside this folder and use absolute paths.]\n\nFix it",
         "/home/ann/shop"},
        {"[Project folder: /a -- b — c] x", "/a -- b"},
        {"[Project folder: /home/ann/Shop [old]] Fix it", "/home/ann/Shop [old]"},
        {"[Project folder: /home/ann/a]b - work inside this folder.]\n\nFix [it]", "/home/ann/a]b"},
        {"[Project folder: ] x", std::nullopt},
        {"[Project folder: /a", std::nullopt},
        {"Fix [Project folder: /a]", std::nullopt},
    };
    for (const auto& [task, folder] : cases)
        EXPECT_EQ(project_folder_from_task(task), folder) << task;
    // Spaces before the task go with the tag, while those at its end stay as the user wrote them.
    EXPECT_EQ(strip_project_folder_tag(" [Project folder: /a]\n\n Fix it "), "Fix it ");
    EXPECT_EQ(strip_project_folder_tag("[Project folder: /a [b] - work inside it.]\n\nFix it"), "Fix it");
    // Two spellings of one folder get the same key. The last slash is taken off, which leaves
    // nothing of the root.
    EXPECT_EQ(path_compare_key(" C:\\Work\\Shop\\ "), "c:/work/shop");
    EXPECT_EQ(path_compare_key("/"), "");
}

TEST(AVideo, IsFoundInATextOrTheBrowser) {
    // Punctuation and a bracket behind the address are not part of it. An address without a scheme
    // gets https, the first of several is taken, and a bare host in mixed case is not recognised.
    EXPECT_EQ(video_url_in_text("(see http://www.youtube.com/watch?v=1)."),
              "http://www.youtube.com/watch?v=1");
    EXPECT_EQ(video_url_in_text("größer: youtu.be/2, or youtube.com/shorts/3."), "https://youtu.be/2");
    EXPECT_EQ(video_url_in_text("YouTu.be/2"), std::nullopt);
    // The hint depends on task and tab together. A task about a lecture is taken to mean the video
    // in the tab, a vague question only hears that the tab shows one, and without a video in
    // either there is no hint.
    EXPECT_THAT(video_hint("summarize this lecture", "Browser tab URL: https://youtu.be/2"),
                HasSubstr("about a video: https://youtu.be/2"));
    EXPECT_THAT(video_hint("what is this?", "Browser tab URL: https://youtu.be/2"),
                HasSubstr("The browser tab is"));
    EXPECT_THAT(video_hint("watch it", "Browser tab URL: https://a.b"),
                HasSubstr("the video in their browser"));
    EXPECT_EQ(video_hint("fix it", "Browser tab URL: https://a.b"), "");
}

TEST(APhase, IsToldInOneLine) {
    PhaseCounters phase;
    EXPECT_EQ(phase.take_summary(), std::nullopt);
    // Reading, fetching and finding count together as exploring. Edited files are told apart by
    // path, so the third edit below, of a path already counted, leaves their number at two.
    for (const char* tool :
         {"read_file", "web_fetch", "find_files", "web_search", "edit_file", "write_file", "click"})
        phase.count({tool, {{"path", tool}}});
    phase.count({"edit_file", {{"path", "write_file"}}});
    phase.add({10, 2});
    // Taking the summary also empties the counters, the added and removed lines included, so the
    // next phase starts from nothing.
    EXPECT_EQ(phase.take_summary(), "Edited 2 files, explored 3 files, 1 search, 1 other action +10 -2");
    phase.count({"click"});
    EXPECT_EQ(phase.take_summary(), "1 other action");
}

TEST(TextsForTheModel, AreTrueOnThisDesktop) {
    // Made first, because the texts name the home folder and this one must be in place when they
    // are built.
    TestHome home;
    const std::string texts = base_system_instruction(true) + environment_block(GuardSettings(std::nullopt));
    EXPECT_THAT(texts, AllOf(HasSubstr("the user's Linux PC"), HasSubstr("Shell for run_command: bash."),
                             HasSubstr("Home: " + home.path().string())));
    for (const char* foreign : {"Windows", "C:\\", "LASTEXITCODE", "Desktop\\x"})
        EXPECT_THAT(texts, Not(HasSubstr(foreign)));

    // These errors occur in wording that varies, so the capitals of `PERMISSION DENIED` must be
    // recognised as well. An error that fits no rule gets general advice, whereas a tool outside
    // the table, such as `remember` below, may get none.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"bash: line 1: foo: command not found", "command -v"},
        {"syntax error near unexpected token `fi'", "use bash"},
        {"Error: listen EADDRINUSE: address already in use :::3000", "ss -ltnp"},
        {"PERMISSION DENIED", "Permission problem"},
        {"it broke", "fix the cause"},
    };
    for (const auto& [error, advice] : cases)
        EXPECT_THAT(hint_for("run_command", {{"ok", false}, {"stderr", error}}).value_or(""),
                    AllOf(HasSubstr(advice), Not(HasSubstr("PowerShell 5.1")), Not(HasSubstr("Get-"))));
    EXPECT_EQ(hint_for("remember", {{"error", "too short"}}), std::nullopt);
}

TEST(TextsForTheModel, TakeNoProgramsWordsForSomethingElse) {
    // Pairs that look alike and mean different things. The 28 in brackets is curl's timeout, while
    // `os error 28` is a full disk. A module with a relative path is a wrong name in the user's
    // own code, one without it is a package to install. A refused key of a remote server is no
    // question of file permissions.
    const std::tuple<std::string_view, Json, std::string_view> cases[] = {
        {"run_command", {{"stderr", "SyntaxError: Unexpected token '}' in a.js"}}, "fix the cause"},
        {"run_command", {{"stderr", "curl: (28) Connection timed out after 5001 ms"}}, "fix the cause"},
        {"run_command", {{"stderr", "npm ci: your lock file is out of date"}}, "fix the cause"},
        {"run_command", {{"stderr", "az: you are not signed in"}}, "fix the cause"},
        {"run_command", {{"stderr", "Error: Cannot find module './totl'"}}, "fix the cause"},
        {"run_command", {{"stderr", "Error: Cannot find module 'express'"}}, "Install first"},
        {"run_command", {{"stderr", "ModuleNotFoundError: No module named 'docx'"}}, "soffice --headless"},
        {"run_command", {{"stderr", "convert: not allowed by the security policy `PDF'"}}, "soffice"},
        {"run_command", {{"stderr", "write error: Broken pipe (os error 32)"}}, "fix the cause"},
        {"run_command", {{"stderr", "No space left on device (os error 28)"}}, "The disk is full"},
        {"run_command", {{"stderr", "git@a.b: Permission denied (publickey)."}}, "takes no key"},
        {"web_fetch", {{"error", "Not signed in - open the window"}}, "Zizo is not signed in"},
        {"download_file", {{"error", "could not write /home/ana: Is a directory"}}, "Name the file in it"},
        {"delegate_to_browser", {{"error", "Browser task timed out"}}, "ran out of time"},
    };
    for (const auto& [tool, result, advice] : cases)
        EXPECT_THAT(hint_for(tool, result).value_or(""), HasSubstr(advice)) << write_json(result);
}

} // namespace
} // namespace zizo
