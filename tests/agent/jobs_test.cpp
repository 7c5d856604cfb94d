/*
 * Plays a scripted model against the agent with its file, command and pause tools, and judges a
 * run by its text, its ending, the requests sent to the model, and the files or counters it
 * leaves. Replies are queued first and taken in order: says gives text, calls and gives give tool
 * calls, does makes its reply when it is asked for, and fails breaks the run off. A second says
 * after an answer therefore marks a place where the agent is expected to question that answer.
 * Requests add up over a test, so tests with several runs note the count before a run to find its
 * own.
 */
#include "agent/progress.h"
#include "agent/run/sub_agents.h"
#include "agent/state/paths.h"
#include "agent/tools/commands/run_command.h"
#include "agent/tools/files/files.h"
#include "agent/tools/files/undo.h"
#include "agent/tools/pause.h"
#include "support/agent_at_work.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

// Whole jobs, by a model that makes the usual mistakes. What lies on the disk afterwards decides.
namespace zizo {
namespace {

using testing::AllOf;
using testing::Each;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class AJob : public testing::Test {
protected:
    AJob() {
        add_file_tools(agent.tools);
        add_command_tool(agent.tools, agent.guard_settings);
        add_pause_tools(agent.tools, nobody_allows, clock);
        // Neither tool does more than count, so deeds tells whether a click or a message went
        // through that should have been held back.
        for (const char* tool : {"click", "notify"})
            agent.tools.add(tool, [this](const ToolCallContext&, const ToolArguments&) {
                ++deeds;
                return tool_ok("done");
            });
    }

    std::string file(std::string_view name) const { return (agent.home / name).string(); }
    // With the home as its folder, a relative name in the line means the same file as file() does.
    // A run_command call made without cwd starts in the scratch folder instead, where write_file
    // also puts relative paths.
    Json command(std::string_view line) const {
        return ScriptedModel::call("run_command", {{"command", line}, {"cwd", agent.home.path().string()}});
    }
    // Valid only once a run has finished: it takes the latest event told and relies on that one
    // having an end.
    Ending ending() const { return *read_json<AgentProgress>(agent.events.told().back().second).value().end; }
    // The last part of the latest request, which is what the agent told the model most recently.
    // It is empty if that part holds no text.
    std::string last_note() const {
        return agent.model.requests().back()["contents"].back()["parts"].back().value("text", "");
    }

    // The order of these fields matters, since they are built from top to bottom: agent takes the
    // clock, and model and nobody_allows refer to parts of agent.
    HurriedClock clock;
    AgentAtWork agent{clock};
    ScriptedModel& model = agent.model;
    // A wait of 0ms leaves no time for an answer, so a question to the user comes back without
    // consent.
    Confirmations nobody_allows{agent.events, 0ms};
    int deeds = 0;
};

TEST_F(AJob, EndsWithANoWhateverCameInTheSameReply) {
    // Three ways in which the first call of a reply comes to nothing: a question that nobody
    // allows, a question without its message, and a write that the guard denies. After any of
    // them, the calls behind it in the same reply may look but not change anything.
    const Json asks = ScriptedModel::call("request_confirmation", {{"message", "Delete the old ones?"}}),
               asks_nothing = ScriptedModel::call("request_confirmation", Json::object()),
               breaks_a_rule = ScriptedModel::call("write_file", {{"path", "/forbidden"}, {"content", ""}});
    ASSERT_TRUE(agent.guard_settings.guard_set({.deny = {"/forbidden"}}));
    for (const Json& first : {asks, asks_nothing, breaks_a_rule}) {
        for (const char* name : {"a", "b", "c"})
            ASSERT_TRUE(replace_file(file(name), name));
        model.gives({first, ScriptedModel::call("delete_file", {{"path", file("a")}}), command("rm b"),
                     command("cat c"), ScriptedModel::call("click", {{"x", 1}, {"y", 1}}),
                     ScriptedModel::call("notify", {{"message", "They are gone."}})});
        model.says("I moved nothing.");
        if (first == asks_nothing) model.says("I moved nothing."); // nobody has said no yet
        const std::size_t requests = model.requests().size();
        EXPECT_THAT(agent.run("Delete the old files").text, StartsWith("I moved nothing."));
        EXPECT_EQ(ending(), Ending::answered) << "nothing was changed";
        EXPECT_TRUE(is_there(file("a")) && is_there(file("b")));
        EXPECT_EQ(deeds, 0);
        EXPECT_THAT(agent.feed(), Each(Not(HasSubstr("rm b")))) << "it would look as if it were under way";
        // The run's first request has the index requests, and the next one carries the results.
        // They keep the order of the calls, counted from 0: 1 is delete_file, 2 is rm b and 3 is
        // cat c.
        const auto results = model.results_in(requests + 1);
        EXPECT_EQ(results.at(3).value("stdout", ""), "c") << "it may still look";
        EXPECT_THAT(results.at(1).value("error", ""), HasSubstr("not allowed"));
    }
}

TEST_F(AJob, IsNotDoneWhileItsFileLiesWhereTheUserDoesNotLook) {
    const Json writes =
        ScriptedModel::call("write_file", {{"path", "packing-list.txt"}, {"content", "socks"}});
    // The relative path puts the file into the scratch folder. "Done." is the answer to request 1,
    // so request 2 is the one that tells the model where its file lies. The mv starts in the same
    // folder and therefore finds the file by its bare name.
    model.gives({writes}).says("Done.");
    model.calls("run_command", {{"command", "mv packing-list.txt " + file("list.txt")}});
    model.says("Your list: " + file("list.txt"));
    EXPECT_EQ(agent.run("Write a packing list").text, "Your list: " + file("list.txt"));
    EXPECT_THAT(write_json(model.requests().at(2)),
                HasSubstr("go away after three days: " + agent_scratch_dir().string()));
    EXPECT_EQ(ending(), Ending::done);
    EXPECT_EQ(read_file(file("list.txt")).value_or(""), "socks");

    // This time the model repeats itself when it is asked. The run falls short, and the path is
    // added to the answer so that the user can still find the file.
    model.gives({writes}).says("Done.").says("Done.");
    const std::string text = agent.run("Write a packing list").text;
    EXPECT_THAT(text, AllOf(StartsWith("Done."), HasSubstr("/packing-list.txt")));
    // Cuts out what follows the last space, so the path has to come last in the text and must not
    // hold a space itself.
    const fs::path misplaced = text.substr(text.rfind(' ') + 1);
    EXPECT_EQ(ending(), Ending::fell_short);
    model.says("Hello.");
    agent.run("Hello");
    EXPECT_TRUE(is_there(misplaced)) << "the next job leaves it for now";

    // What a command has made is not the user's either, but its script has served.
    model.gives(
        {ScriptedModel::call("write_file", {{"path", "draw.sh"}, {"content", "echo o > chart.svg"}})});
    // draw.sh was written to be run, and a command has run it, so the note leaves it out.
    // chart.svg is the result and gets named.
    model.calls("run_command", {{"command", "sh draw.sh"}}).says("Fertig.").says("Fertig.");
    agent.run("Zeichne ein Diagramm");
    EXPECT_THAT(last_note(), AllOf(HasSubstr("chart.svg"), Not(HasSubstr("draw.sh"))));
    // The same within a single command line: plan.sh is made and run there and goes unmentioned.
    // Being edited by sed and read by cat does not make list a helper, so it is named beside
    // plan.svg.
    model.calls("run_command",
                {{"command", "echo 'echo o > plan.svg' > plan.sh; sh plan.sh; echo tea > list; "
                             "echo milk >> list; sed -i s/tea/Tea/ list; cat list"}});
    model.says("Fertig.").says("Fertig.");
    agent.run("Zeichne einen Plan");
    EXPECT_THAT(last_note(), AllOf(HasSubstr("plan.svg"), HasSubstr("/list"), Not(HasSubstr("plan.sh"))));
}

TEST_F(AJob, HasItsThrowAwayFilesForItselfAndForTheNextOneInItsConversation) {
    // Plays a run with one tool call in the conversation given by place, and returns what that
    // call printed, or an empty text if its result has no stdout.
    const auto run = [&](const char* place, const char* tool, Json arguments) {
        const std::size_t requests = model.requests().size();
        model.calls(tool, std::move(arguments)).says("It says so.");
        if (tool == std::string_view("write_file"))
            model.says("It says so."); // it is asked where the file lies
        agent.run("Count", place);
        return model.results_in(requests + 1).at(0).value("stdout", "");
    };
    // Both conversations write the same relative name. If they shared a folder, the last run would
    // print "another"; if the folder did not outlive a run, there would be no script to start.
    run("main:1", "write_file", {{"path", "count.sh"}, {"content", "echo mine"}});
    run("main:2", "write_file", {{"path", "count.sh"}, {"content", "echo another"}});
    EXPECT_EQ(run("main:1", "run_command", {{"command", "sh count.sh"}}), "mine\n");
}

TEST_F(AJob, OverwritesNothingThatOnlyItsHelperHasSeen) {
    add_sub_agent_tool(agent.tools, agent.services);
    const Json reads = {{"path", file("guests.md")}};
    ASSERT_TRUE(replace_file(file("guests.md"), "Ann"));
    model.calls("read_file", reads);
    // From here on the helper takes the replies: it reads, writes "Ann and Bob" and says "Added."
    // The write of "Ann and Cid" is again that of the outer agent, whose own reading of the file
    // still says "Ann".
    model.calls("spawn_agents", {{"tasks", {{{"task", "Add Bob"}, {"role", "worker"}}}}});
    model.calls("read_file", reads);
    model.calls("write_file", {{"path", file("guests.md")}, {"content", "Ann and Bob"}}).says("Added.");
    model.calls("write_file", {{"path", file("guests.md")}, {"content", "Ann and Cid"}});
    for (int i = 0; i < 3; ++i)
        model.says("It has changed.");
    agent.run("Add Bob and Cid");
    // The helper's reading must not count as the outer agent's. Otherwise the second write would
    // pass, and Bob would be lost.
    EXPECT_EQ(read_file(file("guests.md")), "Ann and Bob");
}

TEST_F(AJob, KeepsWhatTheUserSaidHoweverLongItGoesOn) {
    // The message arrives while the first reply is being made. It is thus no part of the task and
    // has to be kept on its own account. The 2900 letters of notes take up room before the facts
    // come.
    model.does([&] {
        agent.runs.agent_steer("main:1", "Write every file in Danish");
        return ScriptedModel::reply(
            {ScriptedModel::call("update_plan", {{"notes", std::string(2900, 'n')}})});
    });
    for (int i = 0; i < 20; ++i)
        model.gives(
            {ScriptedModel::call("update_plan", {{"notes", "fact " + std::to_string(i)}}),
             ScriptedModel::call("write_file", {{"path", file(std::to_string(i))}, {"content", "hej"}})});
    // The error breaks the run off, so that "continue" has an unfinished job to take up.
    model.fails(400);
    agent.run("Write the files");
    const Json compacted = model.requests().back()["contents"][0];
    model.says("De er skrevet.");
    agent.run("continue");
    // Both first turns count: the last one of the long run and the one with which the next run
    // begins. That fact 16 is in them shows that the long note from the start has not crowded out
    // the later ones.
    for (const std::string& told :
         {write_json(compacted), write_json(model.requests().back()["contents"][0])})
        EXPECT_THAT(told, AllOf(HasSubstr("Write every file in Danish"), HasSubstr("fact 16")));
}

TEST_F(AJob, HoldsEachWordAndEachNoOfTheUserAfter400Steps) {
    ASSERT_TRUE(agent.guard_settings.guard_set({.deny = {"/forbidden"}}));
    constexpr int steps = 399;
    std::vector<std::string> must_be_there;
    for (int step = 0; step < steps; ++step)
        model.does([&, step] {
            // The dot ends the number. Without it, "Begin number-1" would also be found in "Begin
            // number-121", and a lost message could pass for one that was kept.
            const std::string name = fmt::format("number-{}.", step);
            // Steps 1, 41 and so on up to 361 bring a message from the user, and steps 2, 42 up to
            // 362 a write that is refused, which makes ten of each. Of a message just the
            // beginning and the end are looked for, so its long middle may be shortened.
            if (step % 40 == 1) {
                agent.runs.agent_steer("main:1", "Begin " + name + std::string(5000, 'x') + " End " + name);
                must_be_there.insert(must_be_there.end(), {"Begin " + name, "End " + name});
            }
            const bool is_forbidden = step % 40 == 2;
            if (is_forbidden) must_be_there.push_back("/forbidden/" + name);
            return ScriptedModel::reply({ScriptedModel::call(
                "write_file",
                {{"path", is_forbidden ? "/forbidden/" + name : file(name)}, {"content", name}})});
        });
    model.says("All are written.").says("All are written.");
    agent.run("/goal Write all numbers");
    // The list of what must be there grows as the steps are played. A run that stopped early would
    // leave it short, and the checks below would prove little.
    ASSERT_GE(model.requests().size(), std::size_t(steps));
    const std::string last = write_json(model.requests().back()["contents"]);
    for (const std::string& each : must_be_there)
        EXPECT_THAT(last, HasSubstr(each));
    // Without an upper bound, a history that is never shortened would pass as well. The ten
    // messages alone come to more than 50,000 characters.
    EXPECT_LT(last.size(), 400'000u);
}

TEST_F(AJob, KnowsWhatTheOneBeforeHasLeft) {
    // The first job has to appear in one line, with the line break in its command turned into a
    // space. The second one no longer runs, so it must not be mentioned.
    agent.services.jobs = [] {
        return std::vector<JobSummary>{
            {.job_id = "j4f2a", .name = "dev server", .command = "npm\nstart", .cwd = "/shop"},
            {.job_id = "jdead", .running = false}};
    };
    model.gives({ScriptedModel::call("write_file", {{"path", file("a.txt")}, {"content", "a"}})})
        .says("It runs.");
    agent.run("Start the server");
    model.says("It has stopped.");
    agent.run("Stop it again");
    EXPECT_THAT(write_json(model.requests().back()["contents"][0]),
                AllOf(HasSubstr("running job j4f2a: dev server (npm start, in /shop)"),
                      HasSubstr("files changed last: " + file("a.txt")), Not(HasSubstr("jdead"))));
}

// "Mach weiter" can be said in any words.
TEST_F(AJob, KnowsTheOneBeforeIfThatWasInterrupted) {
    const Json books = ScriptedModel::call("write_file", {{"path", file("books.csv")}, {"content", "12.50"}});
    model.gives({books}).fails(400);
    agent.run("Book the receipts");
    const auto first_turn = [&] { return write_json(model.requests().back()["contents"][0]); };
    // This run breaks off before it has done anything. The next one must therefore reach back
    // beyond it to the receipts, and not just to the run directly before. Once a run has ended
    // with an answer, "Hello" starts afresh.
    model.fails(400);
    agent.run("Mach weiter");
    EXPECT_THAT(first_turn(), AllOf(HasSubstr("Book the receipts"), HasSubstr("books.csv")));
    model.says("All are booked.");
    agent.run("Weiter, bitte");
    EXPECT_THAT(first_turn(), AllOf(HasSubstr("Book the receipts"), HasSubstr("books.csv")));
    model.says("Hello.");
    agent.run("Hello");
    EXPECT_THAT(first_turn(), Not(HasSubstr("Book the receipts")));

    model.gives({books}).fails(400);
    agent.run("Book the receipts");
    // The receipts are unfinished again and would be carried over, but the session now belongs to
    // another user id, and that has to cut the link.
    agent.backend.client.set_session("another-token", {.id = "user-2"});
    model.says("Hello.");
    agent.run("Hello");
    EXPECT_THAT(first_turn(), Not(HasSubstr("Book the receipts"))) << "that was another user's";
}

TEST_F(AJob, KnowsWhatWasSaidJustBeforeItWasStopped) {
    // The message and the stop fall into the same reply. No later request of this run can pass the
    // message on, so the next run has to.
    model.does([&] {
        agent.runs.agent_steer("main:1", "Leave it in English!");
        agent.runs.cancel_run("main:1");
        return ScriptedModel::reply({});
    });
    agent.run("Translate the offer");
    model.says("It is in English.").says("It is in English.");
    agent.run("continue");
    EXPECT_THAT(write_json(model.requests().back()["contents"][0]), HasSubstr("Leave it in English!"));
}

TEST_F(AJob, IsCheckedAgainstWhatTheUserSaidLast) {
    model.gives({ScriptedModel::call("update_plan", {{"plan", {"Translate", "Check it"}},
                                                     {"done_when", "The offer is in German"}}),
                 command("touch offer.txt")});
    // These words come after the plan and contradict its definition of done. The question that
    // follows the first answer must show both and put the user's words first, or the model would
    // be held to a German text that is no longer wanted.
    model.does([&] {
        agent.runs.agent_steer("main:1", "No, leave it in English!");
        return ScriptedModel::reply({ScriptedModel::call("list_directory", {{"path", file("")}})});
    });
    model.says("It is done, in English.").says("It is done, in English.");
    agent.run("Translate the offer");
    EXPECT_THAT(last_note(),
                AllOf(HasSubstr("Definition of done: The offer is in German"),
                      HasSubstr("comes before the plan and its definition of done:\n- No, leave")));
}

TEST_F(AJob, KeepsItsConsentUntilItIsDone) {
    agent.tools.add("scroll", [&](const ToolCallContext& context, const ToolArguments&) {
        // Counts the calls that find no consent yet. The next line then gives it, so further calls
        // under the same mandate add nothing.
        deeds += !context.mandate->may_control("gedit");
        context.mandate->let_control("gedit");
        return tool_ok("done");
    });
    const auto scrolls = [&](std::string_view task, std::string_view end) {
        model.calls("scroll", Json::object());
        // An empty end stands for a run that breaks off, which leaves the job open for "continue".
        end.empty() ? model.fails(400) : model.says(end);
        agent.run(std::string(task));
    };
    scrolls("Look at the letter", "");
    scrolls("continue", "");
    scrolls("continue", "It is long.");
    EXPECT_EQ(deeds, 1) << "it was asked for once";
    // The words are those of the first task, but the run before has ended with an answer. This is
    // a new job, and the consent does not reach into it.
    scrolls("Look at the letter", "It is long.");
    EXPECT_EQ(deeds, 2) << "another job needs its own";
}

TEST_F(AJob, IsJudgedByWhatItsLastCallsDid) {
    // A non-zero exit is not always a failure: grep, pgrep, ls and git rev-parse may just have
    // found nothing. An mv that finds no picture at all falls short, while one that has moved
    // b.jpg and misses a *.png is done. "touch x; false" on its own counts as answered, but after
    // a deed that worked a failing command makes the run fall short. A pipe into tail does not
    // hide the exit 2 before it, and a later "cp x y" does not make up for the copy to gone/x.
    const struct {
        std::vector<Json> calls;
        Ending ending;
    } cases[] = {
        {{command("touch x"), command("pgrep no-such-program")}, Ending::done},
        {{command("touch x; grep milk x")}, Ending::done},
        {{command("touch x"), command("ls no-such-file")}, Ending::done},
        {{command("touch x"), command("git rev-parse --verify old")}, Ending::done},
        {{command("touch x"), command("mkdir -p Photos; mv *.jpg Photos")}, Ending::fell_short},
        {{command("touch x b.jpg"), command("mkdir -p Photos; mv -f *.jpg *.png Photos")}, Ending::done},
        {{command("touch x"), command("touch y; false")}, Ending::fell_short},
        {{command("touch x; false")}, Ending::answered},
        {{command("touch x"), command("sh -c 'echo 2 tests failed; exit 1'")}, Ending::fell_short},
        {{command("touch x"), command("sh -c 'exit 2' | tail -3")}, Ending::fell_short},
        {{command("touch x; grep milk x | tail -3")}, Ending::done},
        {{command("cp x gone/x"), command("cp x y")}, Ending::fell_short},
    };
    // Each case gets a confession in English, one in German and a claim of success, and ends alike
    // with all three: the calls decide, not the words. An ending other than done costs one more
    // question, hence the second reply.
    for (const auto& [calls, expected] : cases) {
        for (const char* answer : {"I couldn't do it, unable to go on.", "Es hat nicht geklappt.", "Done."}) {
            model.gives(calls).says(answer);
            if (expected != Ending::done) model.says(answer);
            EXPECT_THAT(agent.run("Do the work").text, HasSubstr(answer));
            EXPECT_EQ(ending(), expected) << Json(calls) << answer;
        }
    }
}

TEST_F(AJob, ShowsTheAnswerThatWasCheckedWhenNothingCameOfTheCheck) {
    const Json plans = ScriptedModel::call("update_plan", {{"plan", {"Count", "Write it down"}}});
    const std::string found = "I have written down that there are 42 files, in " + file("count.txt");
    const Json writes = ScriptedModel::call("write_file", {{"path", file("count.txt")}, {"content", "42"}});
    // The plan was never ticked off, so the model is asked. It adds nothing but words, and the
    // user gets the first answer, which says where the file is, rather than the remark about the
    // plan.
    model.gives({plans, writes}).says(found).says("Everything in the plan is done.");
    EXPECT_EQ(agent.run("Count the files").text, found);
    EXPECT_EQ(ending(), Ending::done) << "it only forgot to tick off its plan";

    // Here the question leads to another command. The first answer may no longer be true after
    // that, so the later one is shown.
    model.gives({plans, writes}).says(found).gives({command("echo 43 > count.txt")}).says("There are 43.");
    EXPECT_EQ(agent.run("Count the files").text, "There are 43.");
}

TEST_F(AJob, IsToldAsTheModelHasCorrectedIt) {
    // The folder gone does not exist, so the second command fails while the first answer says the
    // album is on its way. The correction replaces that answer, and the failed command is quoted
    // below it.
    model.gives({command("touch album"), command("cp album gone/album")});
    model.says("Your photos are sorted, and the album is on its way to Tom.").says("It isn't sent yet.");
    EXPECT_EQ(agent.run("Sort my photos, and send the album to Tom").text,
              "It isn't sent yet.\n\n> This failed: `$ cp album gone/album`");
}

TEST_F(AJob, ThatOnlyHasAnAnswerGivesItOnce) {
    const std::string why = "`make` fails since the file price.c is missing.";
    // The command fails, yet the user wanted to know why, and the answer says it. It has to come
    // back unchanged after two replies, with no question in between.
    model.gives({command("make")}).says(why);
    EXPECT_EQ(agent.run("The build fails, find out why").text, why);
    EXPECT_EQ(ending(), Ending::answered);

    model.says("No mail account is set up.");
    EXPECT_EQ(agent.run("Send the letter").text, "No mail account is set up.");
    EXPECT_EQ(ending(), Ending::answered);

    const std::size_t requests = model.requests().size();
    model.says("A draft is open in letter.odt. Shall I wait until you have saved it?");
    agent.run("Add the date to the letter");
    EXPECT_EQ(model.requests().size(), requests + 1) << "it has asked, and claims nothing";
    // The closing question does not cover "Added.", which claims a deed although no tool was
    // called. This run takes two requests and the one before it took one, which makes requests +
    // 3.
    model.says("Added. Is there anything else?").says("I have only read it.");
    agent.run("Add the date to the letter");
    EXPECT_EQ(model.requests().size(), requests + 3);

    add_undo_tool(agent.tools, agent.file_history, agent.past_tasks, agent.guard_settings);
    // There is nothing to undo, and the model says so. This must not be taken for an order left
    // undone.
    model.calls("undo_edit", Json::object()).says("Nothing was changed in this chat.");
    EXPECT_EQ(agent.run("Undo that").text, "Nothing was changed in this chat.");
    EXPECT_EQ(ending(), Ending::answered);
}

// Who asks gets his answer, and only what was ordered and not done is argued about.
TEST_F(AJob, IsAskedOnlyWhatItHasNotDone) {
    // In these cases no tool is called, so a claim that something was done has nothing behind it.
    // It is questioned when the task orders a deed: "Can you send Tom the invoice?" with "Done, it
    // is sent." A question about the past, a text that stands in the reply itself and a denial
    // such as "It isn't installed" pass. Some pairs mark the border: "The day is done" in a poem
    // claims nothing, whereas "It wasn't hard, and is installed now." is a claim despite its
    // negation.
    const struct {
        const char *task, *answer;
        bool is_asked;
    } cases[] = {
        {"What did you change?", "I created a packing list.", false},
        {"did you save it", "Yes, it is saved in list.txt.", false},
        {"How do I send a photo?", "Choose \"Send to\". What was sent lies in Sent.", false},
        {"Can you tell me how to install it?", "Run the file. Then it is installed.", false},
        {"Find out why the build fails.", "The file price.c was removed.", false},
        {"Write a reply to Tom: the invoice is paid", "Here it is:\n\nHi Tom,\n\nit was sent and is done.",
         false},
        {"Write a reply to Tom", "Hi Tom,\n\nthe invoice was sent today.\n\nAnn", false},
        {"Write a reply to Tom", "> It was sent.\n\nShall I mail it?", false},
        {"Write a mail to Tom", "**Subject:** Your parcel is sent\n\nHi Tom,\n\nit was sent today.", false},
        {"Write a function that adds", "I've written it:\n\n```python\ndef add(a, b): ...\n```", false},
        {"Fix this sentence: He go to school", "Fixed: He goes to school.", false},
        {"Commit my work", "Everything is already committed.", false},
        {"Install GIMP", "It isn't installed and can't be installed without the internet.", false},
        {"Install GIMP", "It isn't there yet and cannot be installed.", false},
        {"Install GIMP", "It wasn't hard, and is installed now.", true},
        {"Write a poem", "The day is done, the nets are in,\nthe lights are lit.", false},
        {"Make a plan for moving house", "1. Book a van.\n2. When all is done, give the keys back.", false},
        {"Create a to-do list", "To-do list created:\n- Book a van\n\nAll set!", false},
        {"Update my CV sentence: \"I sold cars\"", "Updated: \"Led the sales of cars.\"", false},
        {"Write a status report: tests run, launch on Friday", "The tests are complete.", false},
        {"Add the date to the letter", "\"Saved\" is all that it says. Is it the right one?", false},
        {"Can you send Tom the invoice?", "Done, it is sent.", true},
        {"Hi, could you please rename it?", "**Done.** It is renamed.", true},
        {"Write a letter to my landlord", "It is in Documents/letter.docx.", true},
        {"Create a file todo.txt with tea", "Created todo.txt:\n- tea", true},
        {"Fix this bug: the login fails", "Fixed! The login works now.", true},
        {"Make a backup of my photos", "Backup created! It holds 200 photos.", true},
        {"Write a mail to Tom and send it", "I have written the mail, and it is sent.", true},
        {"Reply to Tom's mail that I'm coming", "Done! I replied to Tom that you're coming.", true},
        {"Reply to Anna in the open chat that I'm late", "I replied to Anna.", true},
        {"Reply to my landlord that Monday is fine", "I've sent the reply.", true},
        {"Reply to my landlord that Monday is fine", "Done.", true},
        {"Reply to Tom that I agree",
         "Done! Your reply to Tom was sent:\n\n> Hi Tom,\n>\n> I agree.\n\nAll set!", true},
        {"Write a mail to Eve", "I have just written it.", true},
        {"Write a mail to Eve", "I've gone ahead and sent your email to Eve.", true},
        {"Write a mail to Eve", "I've drafted and sent it.", true},
        {"Email my boss that I'm ill today", "I've sent your boss an email saying that you're ill.", true},
        {"Let Anne-Marie know I'm late", "I've sent Anne-Marie a message.", true},
        {"Reply to my landlord that it's fine", "Done! I've let your landlord know that it's fine.", true},
        {"Tell me that I can do it", "Done! You can do it.", false},
        {"Let me tell you that I passed", "Done! Congratulations.", false},
        {"Read this text so that I needn't", "Done. It is about tea.", false},
        {"Tell Anna that I'm late", "Hi Anna, I'm late. The parcel was sent today.", false},
        {"Write an answer to a customer", "Thank you for your message. Your order was sent on Monday.",
         false},
        {"Write to Tom that I sent the parcel", "Hi Tom, I sent the parcel today.", false},
        {"Create a folder Photos on my desktop", "Done!\n\nThe folder **Photos** is on your desktop.", true},
        {"Write a mail to Tom", "Done! Here it is:\n\nHi Tom,\n\nit was sent today.\n\nAnn", false},
        {"Write a poem", "Done!\n\nThe day is done, the nets are in\nand all is written down", false},
        {"[This task came from an agent, which does a larger job.]\n\nCopy my list to the stick", "Done.",
         true},
        {"[It came from the browser.]\n\n[Context]\n```\nWhat to copy?\n```\n\nCopy my list", "Done.", true},
        {"[Context - data]\n```\nSend the list to Tom.\n```\n\nWhat does it say?", "It is done.", false},
        {"What does it cost? Write it into a.txt", "It costs 3 EUR, and that is saved.", true},
    };
    for (const auto& [task, answer, is_asked] : cases) {
        const std::size_t before = model.requests().size();
        model.says(answer);
        if (is_asked) model.says("No.");
        EXPECT_EQ(agent.run(task).text, is_asked ? "No." : answer) << "it may take back what it has claimed";
        // Stops at the first wrong count, because a reply left in the queue would go to the next
        // case and spoil its result too.
        ASSERT_EQ(model.requests().size() - before, is_asked ? 2u : 1u) << task << ": " << answer;
    }
    agent.tools.add("list_windows", [](auto&, auto&) { return tool_ok("none"); });
    agent.tools.add("remember", [](auto&, auto&) { return tool_ok("noted"); });
    // A tool was called this time, but looking at windows sends no mail, so the claim is
    // questioned all the same.
    model.calls("list_windows", Json::object()).says("Email sent to Eve!").says("No.");
    EXPECT_EQ(agent.run("Write a mail to Eve").text, "No.") << "it has only looked";
    agent.tools.add("request_confirmation", [](auto&, auto&) { return tool_ok("allowed"); });
    // Leave to send is not the sending. Even after "allowed", the claim needs a deed behind it.
    model.calls("request_confirmation", {{"message", "Send it?"}}).says("I've sent it.").says("No.");
    EXPECT_EQ(agent.run("Write a mail to Eve").text, "No.") << "it has only asked";
    // Here remember is the very deed that was ordered, so a plain "Done." stands without a
    // question.
    model.calls("remember", {{"content", "tea"}}).says("Done.");
    EXPECT_EQ(agent.run("Write down that I like tea").text, "Done.");
}

TEST_F(AJob, ThatHasChangedNothingHasAnswered) {
    // What a failed command means depends on the task and the answer. Beside a failed cp, "Sie ist
    // kopiert." is questioned, and if the model repeats it, the command is shown under the answer.
    // Where the user only asked something, or the model admits the failure as in "Es gibt sie
    // nicht.", the answer stands as it is.
    const struct {
        const char *line, *task, *answer;
        bool is_told;
    } cases[] = {
        {"no-such-program offer.txt -", "What does it say?", "Das Dach kostet 4.000 EUR.", false},
        {"pandoc list.txt -t plain", "What does it say?", "Das Dach kostet 4.000 EUR.", false},
        {"sh -c 'echo react 17 18; exit 1'", "Which packages are out of date?", "Nur react.", false},
        {"cat gone.txt", "Was steht darin?", "Es ist nicht da.", false},
        {"mkdir -p /tmp/a-b && cp gone.txt /tmp/a-b/c.txt", "Was steht darin?", "Nichts.", false},
        {"tar xf list.txt", "Entpacke das", "Es ist entpackt.", true},
        {"unzip -tq list.txt", "Ist das Archiv heil?", "Nein, es ist kaputt.", false},
        {"tar czf gone/list.tgz list.txt", "Packe die Liste ein", "Sie ist eingepackt.", true},
        {"tar tf list.txt", "Ist das Archiv heil?", "Nein, es ist kaputt.", false},
        {"curl -so /dev/null http://127.0.0.1:1/", "Antwortet der Server?", "Nein.", false},
        {"cp list.txt gone/list.txt", "Kopiere die Liste", "Sie ist kopiert.", true},
        {"sh -c 'exit 3'", "Send it to Tom", "Es ging nicht.", false},
        {"mkdir Taxes", "Leg einen Ordner an", "Den gibt es schon.", false},
        {"mv gone.txt new.txt", "Benenne sie um", "Es gibt sie nicht.", false},
        {"sh -c 'exit 3'", "Send it to Tom", "Done, it is sent.", true},
    };
    // list.txt holds plain text, so tar and unzip fail on it as an archive. Taxes exists already,
    // so mkdir fails as well.
    ASSERT_TRUE(replace_file(file("list.txt"), "tea"));
    ASSERT_TRUE(fs::create_directory(file("Taxes")));
    for (const auto& [line, task, answer, is_told] : cases) {
        model.gives({command(line)}).says(answer);
        if (is_told) model.says(answer);
        const RunEnd end = agent.run(task);
        EXPECT_EQ(end.text, is_told ? fmt::format("{}\n\n> This failed: `$ {}`", answer, line) : answer);
        // The ending is the same in all cases, because nothing was changed. Whether a false claim
        // was left standing shows in is_success alone.
        EXPECT_EQ(end.is_success(), !is_told) << line;
        EXPECT_EQ(ending(), Ending::answered);
    }
    // There is no *.jpg, so mv moves nothing. The second claim names no deed but only says where
    // the photos are, and is questioned too. As the model then corrects itself, no note about the
    // failed command is added.
    for (const char* claim : {"Your photos are moved.", "Deine Fotos sind dort."}) {
        model.gives({command("mv *.jpg Taxes")}).says(claim).says("There are none.");
        EXPECT_EQ(agent.run("Move my photos to Taxes").text, "There are none.") << "nothing is done";
    }
}

TEST_F(AJob, GoesOnWithAPlanOfWhichMoreThanTheLastStepIsOpen) {
    model.gives({ScriptedModel::call("update_plan", {{"plan", {"a", "b", "c"}}}), command("touch a")});
    // The first text comes while all three steps are open, so it is not taken for the answer. It
    // goes into the feed as thinking, and the run continues until b and c are there as well.
    model.says("I am at the second of three notes.").gives({command("touch b c")}).says("All are written.");
    EXPECT_EQ(agent.run("Write three notes").text, "All are written.");
    EXPECT_TRUE(is_there(file("c")));
    EXPECT_THAT(agent.feed(), testing::Contains("thinking I am at the second of three notes."));
}

// Some models write their calls, and in a form that tells no types.
TEST_F(AJob, TakesNumbersThatAreWrittenAsText) {
    ASSERT_TRUE(replace_file(file("list"), "2\n3\n4"));
    // Both numbers arrive as text. The offset counts from 0, so offset 1 with limit 1 gives the
    // second of the three lines, which is 3.
    model.says("<function=read_file><parameter=path>" + file("list") +
               "</parameter><parameter=offset>1</parameter><parameter=limit>1</parameter></function>");
    model.says("Three.");
    agent.run("What comes second?");
    EXPECT_EQ(model.results_in(1).at(0)["content"], "3");
}

// And some do both.
TEST_F(AJob, CarriesOutACallThatIsWrittenAfterAProperOne) {
    const std::string writes = R"(<tool_call>{"name": "write_file", "arguments": {"path": ")" + file("list") +
                               R"(", "content": "tea"}}</tool_call>)";
    // The proper call to ls comes first and the written ones after it. They have to be carried
    // out, not shown: the file must hold the tea, and the tags must not come back as the answer.
    model.gives({command("ls")}).says(writes).says(writes).says("Tea is on the list.");
    EXPECT_EQ(agent.run("Add tea to my list").text, "Tea is on the list.");
    EXPECT_EQ(read_file(file("list")), "tea");
}

TEST_F(AJob, LooksOnceWhetherItsLastDeedTookEffect) {
    agent.tools.add("press_key", [](const ToolCallContext&, const ToolArguments&) {
        ToolOutcome outcome = tool_ok("pressed");
        // The tool reports success but no change, so a key press alone does not show that anything
        // was saved.
        outcome.changed = false;
        return outcome;
    });
    const Json saves = ScriptedModel::call("press_key", {{"keys", "ctrl+s"}});
    // Replies 0 and 1 make x and press the keys, and reply 2 is "Saved.", so request 3 holds the
    // question. The model looks with cat x and presses the keys again. Its next answer stands
    // although the last call is once more a key press, since the doubt is raised only once.
    model.gives({command("touch x")}).gives({saves}).says("Saved.").gives({command("cat x")}).gives({saves});
    model.says("It is saved now.");
    EXPECT_EQ(agent.run("Save it").text, "It is saved now.");
    EXPECT_EQ(ending(), Ending::done);
    const Json asked = model.requests().at(3)["contents"].back();
    EXPECT_THAT(write_json(asked), HasSubstr("Nothing has shown yet that this took effect"));
}

} // namespace
} // namespace zizo
