/*
 * Starts real shell commands as background jobs and checks what the tools report against what the
 * processes do. The fixture holds one BackgroundJobs behind the job tools, so a test can start a
 * job with a tool call and then question or stop it directly. Commands print their process ids or
 * create files, which lets a test wait for a certain moment instead of guessing a delay. Waits
 * take real time; the test clock moves only where the forgetting of ended jobs is tested.
 */
#include "agent/tools/commands/background_jobs.h"
#include "agent/tools/commands/run_command.h"
#include "base/files.h"
#include "support/eventually.h"
#include "support/processes.h"
#include "support/test_clock.h"
#include "support/test_home.h"
#include "support/tool_calls.h"

#include <gmock/gmock.h>

#include <signal.h>
#include <thread>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

struct Jobs : testing::Test {
    TestHome home;
    TestClock clock;
    GuardSettings settings{home / "settings"};
    std::string user = "ann";
    // The callback reads user anew when it is asked, so a test changes who is asking by assigning
    // to user. The clock and user are declared earlier because they must exist before jobs and
    // outlive it.
    BackgroundJobs jobs{clock, {}, [this] { return user; }};
    ToolCalls agent;

    Jobs() {
        add_job_tools(agent.tools, jobs, settings);
        add_command_tool(agent.tools, settings);
    }

    // Hands back the data alone. A call that was refused or failed shows itself by an "error"
    // member, which the tests look for.
    Json call(const char* tool, Json arguments = Json::object()) {
        return agent.call(tool, std::move(arguments)).data;
    }
    Json start(const char* command, Json arguments = Json::object()) {
        arguments["command"] = command;
        return call("job_start", std::move(arguments));
    }
};

// What a job says between two calls must be neither lost nor told twice. The job waits for the
// file go, so its question cannot be part of the reply to job_start, and it creates said after
// asking, so the question is out before anything is typed.
TEST_F(Jobs, TellWhatTheySaidBeforeTheyWereTypedInto) {
    const std::string go = home / "go", said = home / "said";
    const Json job =
        start(("echo ready; until [ -e " + go + " ]; do sleep 0.01; done; echo Which one?; touch " + said +
               "; read line; echo \"got $line\"")
                  .c_str(),
              {{"ready_when", "ready"}, {"wait_ms", 60'000}});
    ASSERT_TRUE(create_file(go));
    ASSERT_TRUE(eventually([&] { return is_there(said); }));
    std::string told;
    // Gathers the output over several replies, because it is open which of them brings the
    // question and which the answer. The placeholder for silence is left out, or it would spoil
    // the comparison of the whole text.
    const auto add = [&](const Json& reply) {
        if (reply["output"] != "(no new output)") told += reply["output"].get<std::string>();
        return told.contains("tea");
    };
    add(call("job_write", {{"job_id", job["job_id"]}, {"input", "tea"}, {"wait_ms", 0}}));
    const Json next = {{"job_id", job["job_id"]}, {"wait_ms", 0}};
    EXPECT_TRUE(eventually([&] { return add(call("job_read", next)); }));
    EXPECT_EQ(told, "Which one?\ngot tea\n");
}

TEST_F(Jobs, AreFollowedTypedIntoAndStopped) {
    const Json job =
        start("echo ready; while read line; do echo \"got $line\"; done",
              {{"ready_when", "ready"}, {"wait_ms", 60'000}, {"name", " a very long name for a shell "}});
    EXPECT_EQ(job["output"], "ready\n");
    EXPECT_EQ(job["matched"], true);
    // The blanks around the name are gone, and 23 characters are left with the ellipsis as the
    // 24th.
    EXPECT_EQ(job["name"], "a very long name for a …");
    EXPECT_EQ(job["running"], true);

    const Json id = {{"job_id", job["job_id"]}};
    // The reply to job_start has already handed over "ready", so nothing is new.
    EXPECT_EQ(call("job_read", {{"job_id", job["job_id"]}, {"wait_ms", 0}})["output"], "(no new output)");
    const Json written =
        call("job_write", {{"job_id", job["job_id"]}, {"input", "tea"}, {"wait_ms", 60'000}});
    EXPECT_EQ(written["output"], "got tea\n");
    EXPECT_EQ(written["sent"], "tea");

    // Without a newline the shell's read keeps waiting, and "cof" stays in the open line until
    // "fee" completes it to "coffee". The text "no" is not a boolean and does not suppress the
    // newline; otherwise "got coffee" would not appear.
    ASSERT_FALSE(
        call("job_write", {{"job_id", job["job_id"]}, {"input", "cof"}, {"newline", false}, {"wait_ms", 0}})
            .contains("error"));
    call("job_write", {{"job_id", job["job_id"]}, {"input", "fee"}, {"newline", "no"}, {"wait_ms", 0}});
    // from_start brings back output that earlier replies have already told.
    EXPECT_EQ(call("job_read", {{"job_id", job["job_id"]},
                                {"from_start", true},
                                {"until", "coffee\n"},
                                {"wait_ms", 60'000}})["output"],
              "ready\ngot tea\ngot coffee\n");

    const Json stopped = call("job_stop", id);
    EXPECT_EQ(stopped["stopped"], true);
    EXPECT_EQ(stopped["note"], "Ended the job and everything it started.");
    // A job that was stopped has no exit code of its own and is listed with -1. Stopping it once
    // more is not an error, but typing into it is.
    EXPECT_EQ(call("job_list")["jobs"][0]["exit_code"], -1);
    EXPECT_EQ(call("job_stop", id)["note"], "It had already ended.");
    EXPECT_THAT(call("job_write", {{"job_id", job["job_id"]}, {"input", "x"}})["error"].get<std::string>(),
                HasSubstr("has already ended"));
}

TEST_F(Jobs, AreSeenOnlyByTheUserWhoseTheyAre) {
    const Json job = start("echo letters to the doctor; cat");
    // The owner comes last because her job_stop really ends the job. Its output can still be read
    // after that. An empty user name sees as little as a stranger.
    for (const auto& [who, jobs_seen] : {std::pair("bob", 0u), std::pair("", 0u), std::pair("ann", 1u)}) {
        user = who;
        EXPECT_EQ(call("job_list")["jobs"].size(), jobs_seen) << who;
        for (const char* tool : {"job_read", "job_stop"})
            EXPECT_EQ(call(tool, {{"job_id", job["job_id"]}}).contains("error"), jobs_seen == 0)
                << who << tool;
        EXPECT_EQ(jobs.agent_job_output(job["job_id"]).has_value(), jobs_seen == 1) << who;
    }
}

TEST_F(Jobs, TellTheirLastWordsHoweverShortTheyAre) {
    // Repeated because this is a race: the shell ends right after its last words, and the end must
    // not be reported before the output has been read. Both streams arrive in one text, in the
    // order of writing.
    for (int i = 0; i < 20; ++i) {
        const Json job = start("echo hi; echo there >&2; exit 3", {{"wait_ms", 60'000}, {"ready_when", ""}});
        EXPECT_EQ(job["output"], "hi\nthere\n");
        EXPECT_EQ(job["exit_code"], 3);
    }
}

TEST_F(Jobs, EndThoughTheirChildrenHoldTheOutputOpen) {
    // setsid moves the child into a session of its own, where it keeps the job's output open. The
    // end of the job must therefore be taken from the shell's exit, not from the end of its
    // output. exec keeps the process id, so the number printed by $$ is that of the sleep, and the
    // short pause gives it time to be printed.
    const Json job = start("(setsid sh -c 'echo $$; exec sleep 1000' &); sleep 0.1; exit 2",
                           {{"ready_when", ""}, {"wait_ms", 60'000}});
    EXPECT_EQ(job["exit_code"], 2);
    const pid_t child = std::stoi(job["output"].get<std::string>());
    EXPECT_TRUE(is_running(child)); // what a job left running when it ended by itself lives on
    jobs.stop_all();
    EXPECT_TRUE(is_running(child));
    ::kill(child, SIGKILL);
}

TEST_F(Jobs, TakeAllTheirDescendantsWithThemWhenTheProgramEnds) {
    std::vector<pid_t> children;
    for (int i = 0; i < 3; ++i) {
        // Unlike in the test above, the shell itself is still running when stop_all comes, so the
        // child in its own session must be found and ended too. Waiting for "\n" makes sure that
        // the whole process id has arrived.
        const Json job = start("(setsid sh -c 'echo $$; exec sleep 1000' &); exec sleep 1000",
                               {{"ready_when", "\n"}, {"wait_ms", 60'000}});
        children.push_back(std::stoi(job["output"].get<std::string>()));
    }
    jobs.stop_all();
    for (const pid_t child : children)
        EXPECT_FALSE(is_running(child));
    EXPECT_EQ(jobs.running_job_count(), 0u);
    // After stop_all no new job is accepted, or one started late would outlive the program.
    EXPECT_TRUE(start("true").contains("error"));
}

TEST_F(Jobs, EndWithTheTaskUnlessTheyAreServers) {
    // The first job neither listens nor was started with ready_when, so it goes with its task. The
    // second counts as a server because it opens a port, the third because it announced that it
    // was ready.
    const std::string sends = start("sleep 60", {{"wait_ms", 0}})["job_id"],
                      listens = start("node -e 'require(\"net\").createServer().listen(0, \"127.0.0.1\")'",
                                      {{"wait_ms", 0}})["job_id"],
                      says_so = start("echo ready; sleep 60", {{"ready_when", "ready"}})["job_id"];
    // The port opens some time after the start, and end_of_task would end the job if it came too
    // early.
    ASSERT_TRUE(eventually([&] { return jobs.find(listens).value()->summary().is_server; }));
    EXPECT_TRUE(jobs.end_of_task("another").ended.empty());

    const auto left = jobs.end_of_task(agent.mandate->id);
    ASSERT_EQ(left.ended.size(), 1u);
    EXPECT_EQ(left.ended[0].job_id, sends);
    EXPECT_EQ(left.running.size(), 2u);
    EXPECT_FALSE(jobs.find(sends).value()->is_running());
    EXPECT_TRUE(jobs.find(listens).value()->is_running() && jobs.find(says_so).value()->is_running());
}

// They would outlive the program, but not the user's word.
TEST_F(Jobs, LeftRunningEndWithTheTaskUnlessTheUserMayBeAtWorkThere) {
    // Starts a command through run_command instead of job_start and returns the number it prints
    // first. Waiting for the line's end keeps a half-written process id from being read.
    const auto leave = [&](const char* command) {
        const Json started = call("run_command", {{"command", command}, {"background", true}});
        const std::string log = started["log_path"];
        EXPECT_TRUE(eventually([&] { return read_file(log).value_or("").ends_with('\n'); }));
        return std::stoi(read_file(log).value_or("0"));
    };
    const pid_t sends = leave("(setsid sh -c 'echo $$; exec sleep 1000' &); exec sleep 1000"),
                draws = leave("echo $$; exec sleep 1000");
    // Here the shell's own & leaves the process behind, without the background argument. It must
    // be found at the end of the task all the same.
    const std::string said =
        call("run_command", {{"command", "nohup sleep 1000 >/dev/null 2>&1 & echo $!"}})["stdout"];
    const pid_t backs_up = std::stoi(said);
    leave("echo 0");
    EXPECT_TRUE(jobs.end_of_task("another").ended.empty());

    // The process ids in the second argument are spared. Of the four commands left behind, sends
    // and backs_up are ended, draws goes on, and "echo 0" was over before.
    const auto left = jobs.end_of_task(agent.mandate->id, {draws});
    EXPECT_EQ(left.ended.size(), 2u) << "what has ended by itself is not named";
    EXPECT_FALSE(is_running(sends) || is_running(backs_up));
    ASSERT_EQ(left.running.size(), 1u);
    // Shows what the process is now, after exec, not the line that started it. It has a job id as
    // well, so it can be stopped like a job that job_start began.
    EXPECT_EQ(left.running[0].command, "sleep 1000");
    EXPECT_TRUE(is_running(draws));
    EXPECT_TRUE(jobs.agent_job_stop(left.running[0].job_id));
    EXPECT_FALSE(is_running(draws));

    const pid_t stays = leave("echo $$; exec sleep 1000");
    jobs.stop_all(); // as the program does before it stops its runs
    EXPECT_TRUE(jobs.end_of_task(agent.mandate->id).ended.empty());
    EXPECT_TRUE(is_running(stays));
    ::kill(stays, SIGKILL);
}

TEST_F(Jobs, ThatDoNotReadCanStillBeStopped) {
    const Json job = start("exec sleep 1000", {{"wait_ms", 0}});
    // The job never reads, so a million characters are more than its input can hold and the write
    // gets stuck. Stopping must not wait for that write, which then has to come back with an
    // error. The thread is joined when the test's scope ends, while the fixture still exists.
    const std::jthread writer([&] {
        EXPECT_TRUE(call("job_write", {{"job_id", job["job_id"]}, {"input", std::string(1'000'000, 'x')}})
                        .contains("error"));
    });
    EXPECT_TRUE(jobs.agent_job_stop(job["job_id"]));
}

TEST_F(Jobs, ThatNeverPauseHoldNobodyUp) {
    // Output that never pauses must not keep a call from returning when its time is up.
    const Json job = start("yes $'\\e[1my\\r'", {{"wait_ms", 300}});
    EXPECT_EQ(job["running"], true);
    // A requested stop cuts the wait of 60 seconds short but leaves the job running.
    agent.stop.request_stop();
    EXPECT_EQ(call("job_read", {{"job_id", job["job_id"]}, {"wait_ms", 60'000}})["running"], true);
}

TEST_F(Jobs, TellInWhichFolderTheyListen) {
    const Json job = start("cd ~ && exec cat", {{"wait_ms", 0}});
    // The shell changes the folder itself, and its ~ must be the test home for this to hold.
    EXPECT_EQ(jobs.folder_of(job["job_id"].get<std::string>()), home.path().string());
}

TEST_F(Jobs, StayEightWhenSeveralRunsStartThemAtOnce) {
    std::vector<std::jthread> runs;
    // Sixteen threads compete for eight places, so checking for a free place and taking it must be
    // one step. Clearing the vector joins the threads before the jobs are counted.
    for (int i = 0; i < 16; ++i)
        runs.emplace_back([&] { start("exec sleep 1000", {{"wait_ms", 0}}); });
    runs.clear();
    EXPECT_EQ(jobs.running_job_count(), 8u);
}

TEST_F(Jobs, KeepTheirNewestOutput) {
    // The command writes 600'017 bytes. The numbers below fit a store of the newest 524'288 bytes,
    // from which 9 bytes of colour codes and one carriage return are removed: 524'278 are left in
    // the file. The reply shows the last 8'000 of them, so 516'278 are reported as not shown.
    const Json job = start("head -c 600000 /dev/zero | tr '\\0' x; printf '\\n\\033[32mgreen\\033[0m\\r\\n'",
                           {{"wait_ms", 0}});
    const auto list = [&] { return call("job_list")["jobs"][0]; };
    ASSERT_TRUE(eventually([&] { return list()["running"] == false; }));
    EXPECT_GE(list()["unread_bytes"].get<int>(), 1);
    // This way of reading has a limit of its own, 40'000 characters, and does not count as
    // reading: the note below still speaks of new output.
    EXPECT_EQ(jobs.agent_job_output(job["job_id"])->size(), 40'000u);

    const Json read = call("job_read", {{"job_id", job["job_id"]}, {"from_start", true}});
    EXPECT_TRUE(read["output"].get<std::string>().ends_with("x\ngreen\n"));
    const std::string note = read["note"];
    EXPECT_THAT(note, StartsWith("516278 earlier chars of new output were not shown; all of it is in "));
    // 7 is the length of " is in ", and the last character is dropped because it ends the sentence
    // and does not belong to the path.
    const auto begin = note.find(" is in ") + 7;
    EXPECT_EQ(read_file(note.substr(begin, note.size() - begin - 1)).value_or("").size(), 524'278u);
    // What was left out of the reply counts as read too.
    EXPECT_EQ(list()["unread_bytes"], 0);
}

TEST_F(Jobs, AreEightAtMostAndForgottenHalfAnHourAfterTheirEnd) {
    // Overwritten in each round, so it ends up holding the eighth job.
    Json first;
    for (int i = 0; i < 8; ++i)
        first = start("exec sleep 1000", {{"wait_ms", 0}});
    EXPECT_EQ(start("true")["error"], "8 jobs are already running. job_stop one you no longer need first.");
    call("job_stop", {{"job_id", first["job_id"]}});
    EXPECT_EQ(call("job_list")["jobs"].size(), 8u);
    // The ended job still stands in the list until its half hour is over. The seven others are
    // just as old but running, and they stay.
    clock.advance(1800s);
    EXPECT_EQ(call("job_list")["jobs"].size(), 7u);
    EXPECT_EQ(call("job_read", {{"job_id", first["job_id"]}})["error"],
              "No job named " + first["job_id"].get<std::string>() + ". job_list shows the jobs that exist.");
    EXPECT_EQ(call("job_read")["error"], "job_id is required (job_start returned it; job_list shows all).");
}

TEST_F(Jobs, AreForgottenEarlierWhenManyHaveEnded) {
    // The word waited for never comes, so each call lasts until its job has ended and the limit of
    // eight running jobs is not touched. Of the 40 ended jobs 32 remain, with no time having
    // passed on the clock.
    for (int i = 0; i < 40; ++i)
        EXPECT_EQ(start("true", {{"ready_when", "nothing"}, {"wait_ms", 60'000}})["matched"], false);
    EXPECT_EQ(call("job_list")["jobs"].size(), 32u);
}

} // namespace
} // namespace zizo
