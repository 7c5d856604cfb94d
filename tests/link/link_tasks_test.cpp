/*
 * Tests the tasks that pass between a linked browser and the desktop, in both directions. In
 * TasksFromTheBrowser the extension gives tasks over its socket and the test ends their runs by
 * hand; in TasksForTheBrowser an agent's tool calls delegate to the extension, whose replies the
 * test plays. Frames heard are held against the bridge's task list, the runs and the prompts. What
 * happens on other threads is awaited with eventually() or flushed out with heard(), and time
 * moves only by the test clock. The last test fills a LinkTasks list directly to find its limits.
 */
#include "agent/progress.h"
#include "link/browser_tools.h"
#include "link/desktop_with_peers.h"
#include "support/tool_calls.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

namespace zizo {
namespace {

using namespace testing;

// The desktop is a base and so is listening before the browser member connects to it.
struct TasksFromTheBrowser : Test, DesktopWithPeers {
    // Sends without reading, so the answers pile up for next() or heard().
    void give(std::initializer_list<const char*> ids) {
        for (const char* id : ids)
            browser.send("desktop_task", {{"id", id}, {"task", "Tidy up"}});
    }
    // The run() of DesktopWithPeers reports no progress of its own, so tests hand it to the bridge
    // here, written out as a record.
    void tell(const AgentProgress& progress) {
        bridge.handoffs.link_forward_progress(write_record(progress));
    }
    std::string next() { return browser.in_short(browser.next()); }

    PretendedExtension browser{*this};
};

TEST_F(TasksFromTheBrowser, RunTwoAtATimeAndWaitInTheirOrder) {
    // a and b take the two places, c and d wait at 1 and 2. The fifth frame repeats a, since " a "
    // is trimmed to "a": it is accepted again but starts nothing.
    give({" a ", "b", "c", "d", "a"});
    EXPECT_THAT(browser.heard(), ElementsAre("desktop_accepted a", "desktop_accepted b", "desktop_accepted c",
                                             "desktop_queued c 1", "desktop_accepted d", "desktop_queued d 2",
                                             "desktop_accepted a"));
    // With c gone from the queue, d moves from 2 to 1, and the browser is told so unasked, before
    // the answer to its status request.
    browser.send("desktop_cancel", {{"id", "c"}});
    browser.send("status_request", {{"id", "d"}});
    EXPECT_THAT(browser.heard(), ElementsAre("desktop_result c Cancelled before it started.",
                                             "desktop_queued d 1", "status d queued "));
    EXPECT_EQ(bridge.tasks.find("d")->queue_position, 1u);

    // The place that a leaves goes to d. Three prompts in all show that the cancelled c never
    // began.
    end_run("browser:a");
    EXPECT_EQ(next(), "desktop_result a Answer of browser:a");
    ASSERT_TRUE(eventually([&] { return prompts().size() == 3; }));
    EXPECT_THAT(prompts(), ElementsAre(Key("browser:a"), Key("browser:b"), Key("browser:d")));
    // Both were given the same words, so their prompts are equal unless a had started twice and
    // its text had been appended to itself.
    EXPECT_EQ(prompts()["browser:a"], prompts()["browser:b"]) << "it has run twice";
    EXPECT_EQ(bridge.tasks.find("d")->queue_position, std::nullopt);
    // The backend must also get a request that holds the task's words and marks it as a handoff;
    // nothing here tells when, so it is awaited.
    EXPECT_TRUE(eventually([&] {
        return std::ranges::any_of(backend.requests(), [](const ServedRequest& request) {
            return request.body.contains("From the browser agent: Tidy up") &&
                   request.body.contains("handoff");
        });
    }));
}

TEST_F(TasksFromTheBrowser, StartForNobodyButWhomTheyWereGivenTo) {
    backend.client.set_session("hers", {.id = "ana"});
    // a and b run while c waits under the first user.
    give({"a", "b", "c"});
    browser.heard();
    // When the session passes to another user, the waiting c is refused instead of starting under
    // the new one. d is given after the change, so it may take the place that a leaves.
    backend.client.set_session("his", {.id = "ben"});
    bridge.handoffs.user_leaves();
    EXPECT_EQ(next(), "desktop_result c The user has signed out of Zuze Vuvurar.");
    give({"d"});
    EXPECT_EQ(next(), "desktop_accepted d");
    end_run("browser:a");
    ASSERT_TRUE(eventually([&] { return prompts().contains("browser:d"); }));
    EXPECT_THAT(prompts(), ElementsAre(Key("browser:a"), Key("browser:b"), Key("browser:d")));
}

TEST_F(TasksFromTheBrowser, BringTheirFolderAndContextOrAreRefused) {
    // The blanks around the task and the folder go, and the context is cut from 12,001 characters
    // to 12,000. In the prompt the folder comes first, then the fenced context, and the task
    // itself last.
    browser.ask("desktop_task", {{"id", "a"},
                                 {"task", " Tidy up "},
                                 {"options", {{"cwd", " /srv "}, {"context", std::string(12'001, 'c')}}}});
    ASSERT_TRUE(eventually([&] { return prompts().size() == 1; }));
    EXPECT_THAT(
        prompts()["browser:a"],
        EndsWith("browser.]\n\n[Working folder: /srv - use absolute paths under it.]\n\n[Context from the "
                 "browser agent - use it as the data for this task]\n```\n" +
                 std::string(12'000, 'c') + "\n```\n\nTidy up"));

    // A blank id gets no answer at all: the next frame to arrive is already the refusal of b,
    // which brings no task.
    browser.send("desktop_task", {{"id", " "}, {"task", "Tidy up"}});
    EXPECT_EQ(browser.ask("desktop_task", {{"id", "b"}})["error"], "Empty task.");
    // Turning tasks off stops the running a as well as refusing the later c.
    bridge.link_set_accept_tasks(false);
    EXPECT_EQ(next(), "desktop_result a Stopped.");
    give({"c"});
    EXPECT_THAT(next(), StartsWith("desktop_result c Zuze Vuvurar is set to not accept tasks"));
    // Only a was ever listed; refused tasks leave no entry.
    EXPECT_EQ(bridge.tasks.link_tasks().size(), 1u);
}

TEST_F(TasksFromTheBrowser, TellTheBrowserThatGaveThemHowTheyDo) {
    give({"a"});
    next();
    // Links later than the giver, to show that news goes to the browser that gave the task and not
    // to the latest one.
    PretendedExtension current(*this);
    // The first two bring no frame: "main" is not the source of a handed-over task, and "done" is
    // not passed on as progress. So next() meets the third, with the token in it redacted.
    tell({"main", "tool", "Not theirs"});
    tell({"browser:a", "done", "Done"});
    tell({"browser:a", "confirm", "Run login ghp_" + std::string(36, 'x')});
    EXPECT_EQ(next(), "desktop_progress a Run login ghp_xx…[redacted]");
    // A task that awaits the user's confirmation is not given up for silence, even after an hour.
    clock.advance(1h);
    bridge.delegations.look_after_silent_tasks();
    EXPECT_EQ(bridge.tasks.find("a")->status, LinkTaskStatus::waiting);

    bridge.link_cancel_task("a");
    EXPECT_EQ(next(), "desktop_result a Stopped.");
    EXPECT_EQ(bridge.tasks.find("a")->status, LinkTaskStatus::cancelled);
    // Once its result has been delivered, the task is unknown to a status request, though the
    // bridge's own list still has it.
    EXPECT_EQ(browser.ask("status_request", {{"id", "a"}})["status"], "unknown");
    EXPECT_THAT(current.heard(), IsEmpty());
}

TEST_F(TasksFromTheBrowser, StayApartWhenTwoBrowsersNumberAlike) {
    give({"1"});
    next();
    // Optional, so that this browser can be dropped and linked anew further down.
    std::optional<PretendedExtension> other(*this);
    // The id is taken by the other browser's task, so on the desktop this one becomes "1~2" and
    // its source "browser:1~2". Each browser still hears of its task as "1".
    other->ask("desktop_task", {{"id", "1"}, {"task", "Water the plants"}});
    ASSERT_TRUE(eventually([&] { return prompts().size() == 2; }));
    // This browser has no task "2", so the cancel brings no frame and the next one is the answer
    // to the status request.
    other->send("desktop_cancel", {{"id", "2"}});
    EXPECT_EQ(PretendedExtension::in_short(other->ask("status_request", {{"id", "1"}})),
              "status 1 running Starting on the desktop");
    end_run("browser:1");
    EXPECT_EQ(next(), "desktop_result 1 Answer of browser:1");
    EXPECT_THAT(other->heard(), IsEmpty());

    // It reconnects, and goes on with what it gave before.
    other->leave();
    // The bridge notices the closed socket on a thread of its own, so its count is awaited before
    // linking again.
    ASSERT_TRUE(eventually([&] { return bridge.link_info().browsers == 1; }));
    other.emplace(*this);
    // The same id with the same words is taken for the task given before: it is accepted, but
    // there are still only two prompts at the end.
    EXPECT_EQ(other->ask("desktop_task", {{"id", "1"}, {"task", "Water the plants"}})["type"],
              "desktop_accepted");
    end_run("browser:1~2");
    EXPECT_EQ(PretendedExtension::in_short(other->next()), "desktop_result 1 Answer of browser:1~2");
    EXPECT_EQ(prompts().size(), 2u);
    EXPECT_THAT(browser.heard(), IsEmpty());
}

TEST_F(TasksFromTheBrowser, AreDoneOnceThoughTheirGiverIsAwayWhenTheyEnd) {
    give({"a", "b"});
    browser.heard();
    // Keeps one browser linked, since the tasks would end with the last one.
    PretendedExtension beside(*this);
    browser.leave();
    ASSERT_TRUE(eventually([&] { return bridge.link_info().browsers == 1; }));
    end_run("browser:a");
    // a must have ended while its giver is away, or its result would simply go out as usual later
    // on.
    ASSERT_TRUE(eventually([&] { return !bridge.tasks.find("a")->link_task_is_active(); }));
    // The other browser neither hears the result nor learns of b by asking.
    EXPECT_THAT(beside.heard(), IsEmpty());
    EXPECT_EQ(beside.ask("status_request", {{"id", "b"}})["status"], "unknown");

    // Pairs by hand, as the constructor would read and drop the result that follows hello.
    PretendedExtension again(*this, false);
    again.send("hello", {{"pairCode", bridge.link_info().pair_code}});
    EXPECT_THAT(again.heard(), Contains("desktop_result a Answer of browser:a"));
    EXPECT_EQ(again.ask("status_request", {{"id", "b"}})["status"], "running");
    const std::string asked = prompts()["browser:a"];
    // Giving a again repeats the stored result without a run, so its prompt stays as long as it
    // was.
    again.send("desktop_task", {{"id", "a"}, {"task", "Tidy up"}});
    EXPECT_THAT(again.heard(), ElementsAre("desktop_accepted a", "desktop_result a Answer of browser:a"));
    EXPECT_EQ(prompts()["browser:a"], asked) << "it has run twice";

    // After 30 minutes the id counts as new. end_run() still holds for "browser:a", so this run
    // answers at once, and its prompt is added to the first.
    clock.advance(30min);
    again.send("desktop_task", {{"id", "a"}, {"task", "Tidy up"}});
    EXPECT_TRUE(eventually([&] { return prompts()["browser:a"] != asked; })) << "that is a new task";
}

TEST_F(TasksFromTheBrowser, EndWhenTheUserWantsNoneAnyMore) {
    // a and b run and c waits, so both kinds have to end.
    give({"a", "b", "c"});
    ASSERT_TRUE(eventually([&] { return bridge.tasks.link_tasks().size() == 3; }));
    bridge.link_set_accept_tasks(false);
    EXPECT_TRUE(eventually([&] { return bridge.tasks.link_clear_finished().empty(); }));
    EXPECT_THAT(runs.agent_active_runs(), IsEmpty());
    // The places that a and b free while being stopped must not go to c.
    EXPECT_THAT(prompts(), Not(Contains(Key("browser:c"))));
}

TEST_F(TasksFromTheBrowser, EndWithTheLastLinkedBrowser) {
    give({"a", "b", "c"});
    browser.heard();
    PretendedExtension other(*this);
    // The giver leaves but another browser is still linked, so all three tasks stay active, c in
    // the queue among them.
    browser.leave();
    ASSERT_TRUE(eventually([&] { return bridge.link_info().browsers == 1; }));
    EXPECT_THAT(bridge.tasks.link_tasks(), Each(Property(&LinkTask::link_task_is_active, true)));

    // d comes behind c in the queue. When this browser leaves too, none is linked, and d ends
    // without having started.
    other.ask("desktop_task", {{"id", "d"}, {"task", "Tidy up"}});
    other.leave();
    EXPECT_TRUE(eventually([&] { return bridge.tasks.link_clear_finished().empty(); }));
    EXPECT_TRUE(eventually([&] { return runs.agent_active_runs().empty(); }));
    EXPECT_THAT(prompts(), Not(Contains(Key("browser:d"))));
}

struct TasksForTheBrowser : Test, DesktopWithPeers {
    TasksForTheBrowser() { add_browser_tools(agent.tools, bridge.delegations); }
    // In the background the call returns without the result, and the id is read from the frame
    // that reaches the browser. Frames left unread from before would be taken for it, so a test
    // must have read them.
    std::string start() {
        agent.call("delegate_to_browser", {{"instruction", "Look"}, {"background", true}});
        return browser.next()["id"];
    }
    // Gives the result as the agent would read it; failures come as text that starts with "error:
    // ".
    std::string check(const std::string& id) {
        return agent.call("check_browser_task", {{"task_id", id}}).text;
    }

    PretendedExtension browser{*this};
    ToolCalls agent;
};

TEST_F(TasksForTheBrowser, AreFollowedSteeredAndBringFiles) {
    // Files brought during the run "main" are saved in this folder and noted until files.end()
    // hands over the notes.
    files.begin("main", home.path());
    // Without background the call blocks until the browser's result is in, so it needs a thread of
    // its own while this one plays the browser.
    auto outcome = std::async([&] {
        return agent.call("delegate_to_browser",
                          {{"instruction", " Get it "}, {"url", " "}, {"context", "c"}});
    });
    const Json task = browser.next();
    const std::string id = task["id"];
    EXPECT_THAT(id, MatchesRegex("t1-[0-9a-f]{32}"));
    EXPECT_EQ(task["task"], "Get it");
    // The blank url is left out instead of being sent as an empty option.
    EXPECT_EQ(task["options"], Json({{"context", "c"}}));
    // Steering the run that waits on the browser is passed on to the browser as a frame.
    EXPECT_TRUE(runs.agent_steer("main", "the blue one"));
    EXPECT_EQ(browser.next()["text"], "the blue one");

    PretendedExtension other(*this);
    // A result counts only from the browser that has the task. heard() makes sure this one has
    // been dealt with before the true one is sent.
    other.send("result", {{"id", id}, {"ok", true}, {"result", "Not its task"}});
    other.heard();
    // The name tries to climb out of the folder, yet only its last part is used, so the file lands
    // at home / "x". The base64 text is "hi", two bytes.
    const std::string block = "```zizo-file\n{\"name\":\"../../x\",\"bytes\":2,\"b64\":\"aGk=\"}\n```\n";
    browser.send("progress", {{"id", id}, {"kind", "thinking"}, {"message", "ghp_" + std::string(36, 'x')}});
    browser.send("result", {{"id", id}, {"ok", true}, {"result", "Here:\n" + block}});

    EXPECT_EQ(outcome.get().text,
              "Browser task result:\nHere:\n[file: x, 2 B - saved to " + (home / "x").string() + "]\n");
    EXPECT_EQ(read_file(home / "x").value(), "hi");
    // The note keeps the name as it was sent, and has the saved path in place of the content.
    EXPECT_THAT(files.end("main"),
                ElementsAre("```zizo-file\n{\"name\":\"../../x\",\"path\":\"\",\"bytes\":2,\"saved\":\"" +
                            (home / "x").string() + "\"}\n```\n"));
    EXPECT_THAT(*bridge.tasks.find(id)->result, HasSubstr("[file: x, 2 B - saved to "));
    EXPECT_THAT(events.told(), Contains(Pair("agent-progress", HasSubstr("🌐 Browser: ghp_xx…[redacted]"))));
    // The waiting call has already collected the result, so there is nothing left to check.
    EXPECT_EQ(check(id), "error: No pending browser task with id \"" + id + "\".");
    EXPECT_EQ(bridge.status().tasks_done, 1u);
}

TEST_F(TasksForTheBrowser, NeverGoBackToWhereTheyCameFrom) {
    // A run that a browser started may not delegate, and neither may its helpers: the helper's id
    // carries its parent's, with "browser:a" written as "browser-a".
    for (const char* run : {"browser:a", "sub:browser-a:1.1:worker"}) {
        agent.run_id = run;
        EXPECT_THAT(agent.call("delegate_to_browser", {{"instruction", "Look"}}).text,
                    HasSubstr("instead of delegating back"));
    }
    EXPECT_THAT(browser.heard(), IsEmpty());
}

TEST_F(TasksForTheBrowser, EndWhateverTheBrowserDoes) {
    std::string id = start();
    // ok must be the boolean true; the string "true" counts as a failure.
    browser.send("result", {{"id", id}, {"ok", "true"}});
    EXPECT_EQ(check(id), "error: The browser task failed.");

    id = start();
    // A status without a state means that the extension no longer knows the task.
    browser.send("status", {{"id", id}});
    EXPECT_THAT(check(id), HasSubstr("lost this task"));

    id = start();
    bridge.link_cancel_task(id);
    EXPECT_EQ(check(id), "error: cancelled");
    EXPECT_EQ(bridge.tasks.find(id)->status, LinkTaskStatus::cancelled);
    EXPECT_THAT(browser.heard(), ElementsAre("cancel " + id));

    // With a limit of 0 seconds the check gives up at once and tells the browser to stop.
    id = start();
    EXPECT_EQ(bridge.delegations.tool_check_browser_task(id, 0s, {}).error().sentence,
              "The browser task timed out after 0s (the extension was told to stop).");
    EXPECT_THAT(browser.heard(), ElementsAre("cancel " + id));

    id = start();
    browser.leave();
    EXPECT_EQ(check(id), "error: The browser extension disconnected.");
    // Five tasks but four failures: not a success, lost, timed out and disconnected. The user's
    // own cancel neither adds to the streak nor breaks it.
    EXPECT_EQ(bridge.status().failure_streak, 4u);
    EXPECT_EQ(bridge.status().tasks_timed_out, 1u);
    EXPECT_THAT(browser_link_trouble(bridge.status(), clock), StartsWith("[BROWSER] The last 4 delegated"));
    // The time of the disconnect must be noted before the clock moves, or it would be stamped 30
    // minutes later and still look recent.
    ASSERT_TRUE(eventually([&] { return bridge.status().last_disconnected_ms.has_value(); }));
    clock.advance(30min);
    EXPECT_EQ(browser_link_trouble(bridge.status(), clock), "");
}

TEST_F(TasksForTheBrowser, AreCancelledWithTheRunThatGaveThem) {
    // The id of a helper under "main:1", so cancelling that run must reach the task it gave. The
    // browser is told once, though two runs are cancelled.
    agent.run_id = "sub:main-1:1.1:worker";
    const std::string id = start();
    runs.cancel_run("main:10");
    runs.cancel_run("main:1");
    EXPECT_THAT(browser.heard(), ElementsAre("cancel " + id));
    // With the stop already requested, the check returns at once instead of waiting up to 600
    // seconds.
    agent.stop.request_stop();
    EXPECT_EQ(bridge.delegations.tool_check_browser_task(id, 600s, agent.stop.get_token()).error().kind,
              FailureKind::stopped);
}

TEST_F(TasksForTheBrowser, AreAskedAboutWhenSilentAndThenGivenUp) {
    const std::string id = start();
    PretendedExtension current(*this);
    const auto after = [&](Milliseconds time) {
        // Waits for the bridge's watcher to sleep on the test clock before moving it, and again
        // afterwards, so that its round is over before the frames are read.
        eventually([&] { return clock.sleepers() == 1; });
        clock.advance(time);
        eventually([&] { return clock.sleepers() == 1; });
        return browser.heard();
    };
    // Nothing is asked after 44 seconds of silence, but by 49 it is. Thirty more without an answer
    // bring no second question, only the stalled status.
    EXPECT_THAT(after(44s), IsEmpty());
    EXPECT_THAT(after(5s), ElementsAre("status_request " + id));
    EXPECT_THAT(after(30s), IsEmpty());
    EXPECT_EQ(bridge.tasks.find(id)->status, LinkTaskStatus::stalled);

    // An answer starts the silence over, so the next 300 seconds bring one question again, and 5
    // more end the task.
    browser.send("status", {{"id", id}, {"state", "running"}, {"step", "Paying"}});
    browser.heard();
    EXPECT_EQ(bridge.tasks.find(id)->steps.back().message, "Browser agent still working: Paying");
    EXPECT_THAT(after(300s), ElementsAre("status_request " + id));
    after(5s);
    EXPECT_EQ(check(id), "error: The browser agent stopped responding (no progress for 5 minutes).");
    // The browser linked later is not asked about a task it was not given.
    EXPECT_THAT(current.heard(), IsEmpty());
}

TEST(LinkTaskList, StaysSmall) {
    RecordedEvents events;
    TestClock clock;
    LinkTasks tasks(events, clock);
    // Stays unfinished throughout, and its title is one character over the limit.
    tasks.link_task_create("long", LinkDirection::to_browser, std::string(161, 't'));
    // 82 tasks are created, this loop's being "0" to "80". Finished ones are dropped oldest first,
    // which leaves "long" and the 31 from "50" to "80". Of the 81 steps, the oldest, "0", is
    // dropped.
    for (int number = 0; number < 81; ++number) {
        tasks.link_task_step("long", "tool", std::to_string(number));
        tasks.link_task_create(std::to_string(number), LinkDirection::from_browser, "Short");
        tasks.link_task_finish(std::to_string(number), std::string(801, 'r'));
    }
    // The first ending stands: a later one changes neither the result nor the status.
    tasks.link_task_finish("80", fail("Too late"));

    const auto all = tasks.link_tasks();
    ASSERT_EQ(all.size(), 32u);
    EXPECT_EQ(all[0].title, std::string(160, 't') + "…");
    EXPECT_EQ(all[0].steps.front().message, "1");
    EXPECT_EQ(all[1].id, "50");
    EXPECT_EQ(all.back().result, std::string(800, 'r') + "…");
    EXPECT_EQ(all.back().status, LinkTaskStatus::done);
}

} // namespace
} // namespace zizo
