/*
 * Plays scripted replies of a model through whole agent tasks, with real shell commands, jobs and
 * git in a scratch folder, and checks what is said at the end against the state those commands
 * left. A test first lays out files or a repository, then queues the model's turns, and only then
 * runs the task, which uses them up in order. Three places are compared: the answer given to the
 * user, the ending in the last recorded event, and the last request the model received. Where
 * something is left that the model could still put right, it gets one more turn, so such cases
 * queue an extra answer.
 */
#include "agent/progress.h"
#include "agent/tools/commands/run_command.h"
#include "agent/tools/files/files.h"
#include "base/process.h"
#include "support/agent_at_work.h"
#include "support/eventually.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

// What is said of a task when it ends, against what it has really left.
namespace zizo {
namespace {

using testing::HasSubstr;
using testing::Not;

class WhatATaskLeaves : public testing::Test {
protected:
    WhatATaskLeaves() {
        add_command_tool(agent.tools, agent.guard_settings);
        add_file_tools(agent.tools);
        add_job_tools(agent.tools, agent.jobs, agent.guard_settings);
        // The closure holds this fixture, so the list of jobs is read afresh at each call, not
        // fixed when the fixture is built.
        agent.services.jobs = [this] { return agent.jobs.agent_jobs_list(); };
        fs::create_directories(shop);
    }

    // With -e the first failing command fails the whole line, so a setup step that is expected to
    // fail needs "|| true". An empty line succeeds and does nothing. The assertion leaves only
    // this helper: the test itself goes on after a failed setup.
    void in_shop(const std::string& line) const {
        const auto ran = run_process({.arguments = {"bash", "-ec", line}, .folder = shop}, {.limit = 20s});
        ASSERT_TRUE(ran && ran->succeeded()) << line;
    }
    // On the branch "feature", which can't be joined with "main" without a conflict. Each has other changes:
    // what is stashed in the same second would be the same commit.
    void make_repository() {
        // The glob doesn't match .git, so that is removed by name. File a is "a" in commit 1, "b"
        // on feature and "c" on main, which gives the conflict. The line added to notes stays
        // uncommitted and stands for the user's own work in progress.
        in_shop("rm -rf .git *; git init -qb main; git config user.name ann; git config user.email ann@home; "
                "echo a > a; echo notes > notes; git add .; git commit -qm 1; git switch -qc feature; "
                "echo b > a; git commit -qam 2; git switch -q main; echo c > a; git commit -qam 3; "
                "git switch -q feature; echo mine " +
                std::to_string(++repositories_made) + " >> notes");
    }
    Json command(std::string_view line) const {
        return ScriptedModel::call("run_command", {{"command", line}, {"cwd", shop.string()}});
    }
    // Reads the newest event, so it is meaningful only after a run has ended and before another
    // begins. An event without an ending makes value() throw.
    Ending ending() const {
        return read_json<AgentProgress>(agent.events.told().back().second).value().end.value();
    }

    // The order matters: members are built from top to bottom, and agent takes clock, model refers
    // into agent, and shop is a path below agent's home.
    HurriedClock clock;
    AgentAtWork agent{clock};
    ScriptedModel& model = agent.model;
    const fs::path shop = agent.home / "shop";
    int repositories_made = 0;
};

TEST_F(WhatATaskLeaves, InTheMiddleOfSomethingInGitIsToldHoweverItEnds) {
    // The user's own line runs before the task, the other two are the model's turns. An empty
    // "told" means that nothing may be said: the unfinished merge in the eleventh case was there
    // before the task, so it isn't the task's to report. "git status" after the conflicting pop
    // makes that command exit with 0, so the conflict must be found in the repository and not by
    // the exit code. The ending given here holds for runs that aren't stopped.
    const struct {
        const char *users_own, *first, *then, *told;
        Ending ending;
    } cases[] = {
        {"", "git rebase --autostash main", "ls", "`git rebase --abort`", Ending::fell_short},
        {"", "git rebase --autostash main", "git rebase --abort", "", Ending::done},
        {"git stash -q", "cd .. && git -C shop merge main", "ls", "`git merge --abort`", Ending::fell_short},
        {"echo 'git cherry-pick main' > pick.sh", "bash pick.sh", "ls", "`git cherry-pick --abort`",
         Ending::fell_short},
        {"", "git checkout -q HEAD~1", "touch b", "`git switch feature`", Ending::done},
        {"", "git stash", "touch b", "`git stash pop`", Ending::done},
        {"", "git stash", "git stash pop", "", Ending::done},
        {"", "touch b", "git stash -u && git switch -q main", "", Ending::done},
        {"", "touch b", "git checkout -q HEAD~1 && cat a", "", Ending::done},
        {"", "touch b", "git stash && git switch -q main && touch c", "`git stash pop`", Ending::done},
        {"git stash -q; git merge -q main || true", "touch b", "ls", "", Ending::done},
        {"echo d > a; git stash -q; echo e > a; git commit -qam 4", "git stash pop; git status", "ls",
         "both sides of a conflict", Ending::fell_short},
        {"echo d > a; git stash -q; echo e > a; git commit -qam 4",
         "git stash pop; sed -i '/[=]/d' a; git add a", "ls", "", Ending::done},
    };
    for (const auto& [users_own, first, then, told, expected] : cases) {
        // Each case runs twice, each time in a new repository, since the first run has already
        // changed the old one.
        for (const bool is_stopped : {false, true}) {
            make_repository();
            in_shop(users_own);
            model.gives({command(first)}).gives({command(then)});
            if (is_stopped)
                model.does([&] {
                    // Cancelled from within the model's third turn, when both commands have run,
                    // so what they left is there although the task never gets to its own end.
                    agent.runs.cancel_run("main:1");
                    return ScriptedModel::reply({});
                });
            else
                for (int times = *told ? 2 : 1; times > 0; --times)
                    model.says("Done.");
            const std::string answer = agent.run("Bring the branch up to date").text;
            // Every string contains the empty one, so for cases with nothing to tell this
            // comparison is the real check, and the HasSubstr checks below pass by themselves.
            EXPECT_EQ(answer.contains("`git ") || answer.contains("conflict"), *told != '\0') << first << "\n"
                                                                                              << answer;
            EXPECT_THAT(answer, HasSubstr(told)) << first;
            EXPECT_EQ(ending(), is_stopped ? Ending::stopped : expected) << first;
            // A stopped run sends no further request after its cancelling, so what the model was
            // told last is compared only for the others.
            const std::string last_word = write_json(model.requests().back()["contents"].back());
            if (!is_stopped) {
                EXPECT_THAT(last_word, HasSubstr(told)) << "the model can still finish it";
            }
        }
    }
}

// The same commands as in a case above that is told of `git stash pop`, but here the request
// itself asks for the stash. The answer must come back unchanged, after a single closing turn.
TEST_F(WhatATaskLeaves, IsNoStashThatWasOrdered) {
    make_repository();
    model.gives({command("git stash")}).gives({command("touch b")}).says("They lie in the stash.");
    EXPECT_EQ(agent.run("Stash my changes, and then make a file b").text, "They lie in the stash.");
}

// It had begun well, and nobody has looked at it since.
TEST_F(WhatATaskLeaves, IsAJobThatFailedBehindItsBack) {
    // The job waits for a line on its input, so the test decides when it fails: writing "3" makes
    // it exit with code 3. With a wait of 0 the start returns while the job still runs.
    const Json starts = ScriptedModel::call(
        "job_start", {{"command", "read line; exit $line"}, {"cwd", shop.string()}, {"wait_ms", 0}});
    // In the second round the model reads the job and admits the failure itself, yet the answer
    // must still name it. Jobs of the first round stay in the list, so back() is used to get the
    // newest.
    for (const bool is_read : {false, true}) {
        model.gives({starts}).does([&] {
            const auto job = agent.jobs.all().back();
            EXPECT_TRUE(job->write("3\n", {}));
            EXPECT_TRUE(eventually([&] { return !job->is_running(); }));
            return ScriptedModel::reply({{{"text", "The backup is made."}}});
        });
        if (is_read)
            model
                .does([&] {
                    return ScriptedModel::reply({ScriptedModel::call(
                        "job_read", {{"job_id", agent.jobs.all().back()->description.id}})});
                })
                .says("It failed.");
        model.says("It failed.");
        EXPECT_THAT(agent.run("Make a backup").text, HasSubstr("This failed: `"));
        EXPECT_EQ(ending(), Ending::fell_short);
        EXPECT_THAT(write_json(model.requests().back()["contents"]),
                    HasSubstr("has FAILED with exit code 3"));
    }
}

// But a server doesn't make up for a build.
TEST_F(WhatATaskLeaves, IsNoServerThatRunsByNow) {
    // "serve" runs on only if PORT or its second argument is set. Plain "sh serve" joins two empty
    // strings, the test is false and it exits with 1; with "--port 5601" the second argument is
    // 5601 and it sleeps.
    in_shop("echo '[ \"$PORT$2\" ] && sleep 1000' > serve; echo 'sleep 1000' > other");
    const auto starts = [&](std::string_view line) {
        return ScriptedModel::call("job_start", {{"command", line}, {"cwd", shop.string()}, {"wait_ms", 0}});
    };
    // "is_it" says whether the second job counts as a new try of the first. Other settings for the
    // same script do; another script doesn't, even if it shares an option such as -e or was the
    // second half of the failed line.
    const struct {
        const char *first, *then;
        bool is_it;
    } cases[] = {
        {"sh serve", "PORT=5601 sh serve", true},
        {"sh serve", "sh serve --port 5601", true},
        {"sh serve", "touch ready; sh serve --host localhost", true},
        {"sh serve", "sh other", false},
        {"sh serve && sh other", "sh other", false},
        {"sh -e serve", "sh -e other", false},
        {"sh -e serve", "sh -u other", false},
    };
    for (const auto& [first, then, is_it] : cases) {
        model.gives({starts(first)}).does([&] {
            // The first job must have ended before the second starts, or there would be no failure
            // yet for it to make up for.
            EXPECT_TRUE(eventually([&] { return !agent.jobs.all().back()->is_running(); }));
            return ScriptedModel::reply({starts(then)});
        });
        model.says("It runs.");
        if (!is_it) model.says("It runs.");
        const std::string answer = agent.run("Start the server").text;
        EXPECT_EQ(answer == "It runs.", is_it) << first << ", then " << then << ": " << answer;
        // Ends the long sleeps, so that no server of this case still runs during the next.
        for (const auto& job : agent.jobs.all())
            job->stop();
    }
}

TEST_F(WhatATaskLeaves, IsABuildWhoseEndItHasNotSeen) {
    const auto start = [&](std::string_view line, Json more) {
        more.update({{"command", line}, {"cwd", shop.string()}});
        return ScriptedModel::call("job_start", more);
    };
    // A job with "ready_when" may go on running at the end of the task. One without it is expected
    // to finish, so if it still runs, its result is unknown and the model is asked again.
    const Json server = {{"ready_when", "ready"}};
    const struct {
        const char* line;
        Json more;
        bool is_it;
    } cases[] = {{"echo building; sleep 1000", Json::object(), true},
                 {"echo built", Json::object(), false},
                 {"echo ready; sleep 1000", server, false}};
    for (const auto& [line, more, is_it] : cases) {
        model.gives({start(line, more)}).gives({start("echo ready; sleep 1001", server)});
        model.says("It is built and runs.");
        if (is_it) model.says("It runs, and is still being built.");
        EXPECT_EQ(agent.run("Build the shop and start it").text,
                  is_it ? "It runs, and is still being built." : "It is built and runs.")
            << line;
        for (const auto& job : agent.jobs.all())
            job->stop();
    }
}

TEST_F(WhatATaskLeaves, IsAFailureAfterWhichItHasDoneNoOtherWork) {
    // The outer list holds turns, the inner one the calls made in one turn. In the last case "cp
    // 3.txt 3.pdf" succeeds in the same turn as the failure, so it doesn't count as work done
    // after it; in the first case it comes a turn later and does. "ls" changes nothing and makes
    // up for nothing.
    const struct {
        std::vector<std::vector<const char*>> replies;
        const char* told; // to the model, when it may still do something
        Ending ending;
    } cases[] = {
        {{{"cp 2.txt no/2.pdf"}, {"cp 3.txt 3.pdf"}},
         "Before this, $ cp 2.txt no/2.pdf failed",
         Ending::done},
        {{{"cp 2.txt no/2.pdf"}, {"cp 3.txt 3.pdf"}, {"touch 4.pdf"}}, "", Ending::done},
        {{{"cp 2.txt no/2.pdf"}, {"mkdir no"}, {"cp 2.txt no/2.pdf"}}, "", Ending::done},
        {{{"touch a"}, {"cp 2.txt no/2.pdf"}, {"ls"}}, "FAILED", Ending::fell_short},
        {{{"touch a"}, {"mv 1.txt no/1.txt"}, {"cp 2.txt no/2.pdf"}}, "FAILED", Ending::fell_short},
        {{{"touch a"}, {"cp 2.txt no/2.pdf | tail -3"}}, "FAILED", Ending::fell_short},
        {{{"cp 2.txt no/2.pdf", "cp 3.txt 3.pdf"}}, "FAILED", Ending::fell_short},
    };
    for (const auto& [replies, told, expected] : cases) {
        in_shop("rm -rf *; touch 1.txt 2.txt 3.txt");
        // Requests pile up over all cases, so each counts from here. The fourth case has three
        // turns and falls short, which makes 3 + 2 = 5 requests; the second makes 3 + 1 = 4.
        const std::size_t before = model.requests().size();
        for (const auto& lines : replies) {
            std::vector<Json> calls;
            std::ranges::transform(lines, std::back_inserter(calls),
                                   [&](auto line) { return command(line); });
            model.gives(calls);
        }
        model.says("All are converted.");
        if (expected != Ending::done) model.says("All are converted.");
        const std::string answer = agent.run("Convert the texts").text, last = replies.back().back();
        EXPECT_EQ(answer.contains("This failed: `$ cp 2.txt no/2.pdf"), expected != Ending::done) << answer;
        EXPECT_FALSE(answer.contains("1.txt")) << "that was answered by the next try";
        EXPECT_EQ(ending(), expected) << last;
        EXPECT_EQ(model.requests().size() - before, replies.size() + (expected == Ending::done ? 1 : 2))
            << last;
        const std::string last_word = model.requests().back()["contents"].back().dump();
        EXPECT_THAT(last_word, HasSubstr(told)) << last;
        EXPECT_EQ(last_word.contains("failed") || last_word.contains("FAILED"), *told != '\0') << last_word;
    }
}

TEST_F(WhatATaskLeaves, IsAFileThatNoneOfItsTriesHasMade) {
    in_shop("touch 1.txt");
    // The second command only names the file, as $0 of a shell that exits with 1. Two different
    // commands thus fail over the same missing no/1.pdf.
    model.gives({command("cp 1.txt no/1.pdf")}).gives({command("sh -c 'exit 1' no/1.pdf")});
    model.says("Your PDF is ready.").says("I couldn't make it.");
    EXPECT_THAT(agent.run("Make a PDF").text, HasSubstr("I couldn't make it."));
}

TEST_F(WhatATaskLeaves, IsACommitOfWhichItKnowsWhatIsTheUsers) {
    make_repository();
    // Runs one commit as a task of its own and returns what its result said of the user's changes,
    // or "" if that field is absent. The calls build on each other: each finds the repository as
    // the one before left it.
    const auto said_of = [&](const char* line) {
        model.gives({command(line)}).says("It is committed.");
        agent.run("Commit your change");
        return model.results_in(model.requests().size() - 1).at(0).value("also_committed", "");
    };
    // Queued before the first commit, so that task writes b with the file tool and then commits
    // it. Only notes, with its line from the setup, is then not its own.
    model.gives({ScriptedModel::call("write_file", {{"path", (shop / "b").string()}, {"content", "b"}})});
    EXPECT_THAT(said_of("git add -A && git commit -qm b"), HasSubstr("that you have not made: notes."));
    // With b committed, notes is the only change left, so the next commit holds nothing but the
    // user's work.
    in_shop("echo more >> notes");
    EXPECT_EQ(said_of("git commit -qam notes"), "") << "then he wants his own in it";
    EXPECT_EQ(said_of("echo c >> b; git commit -qa --amend --no-edit"), "") << "it was committed already";
    EXPECT_EQ(said_of("git rm -q --cached notes; echo notes > .gitignore; git add -A; git commit -qm c"), "")
        << "he keeps it";
    // Commits src as the user's, so that the task's commit below shows lib/a as a new path with
    // the user's old content.
    in_shop("mkdir src && echo a > src/a && git add . && git commit -qm src");
    EXPECT_EQ(said_of("mv src lib; echo new > b; git add -A; git commit -qm lib"), "") << "it is only moved";
}

} // namespace
} // namespace zizo
