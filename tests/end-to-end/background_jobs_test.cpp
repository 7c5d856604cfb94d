/*
 * Follows background jobs from their start by the agent to their end, by the Stop button, by
 * quitting, or by the next start after a kill. A scripted backend has the agent start a server
 * that keeps running and a build that fails at once. The tests take the server's pid from
 * agent_jobs_list while it runs, then ask the system about that pid, so they don't depend on what
 * the program says of its jobs.
 */
#include "end-to-end/running_program.h"
#include "support/eventually.h"
#include "support/processes.h"
#include "support/scripted_backend.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <signal.h>

namespace zizo {
namespace {

using testing::HasSubstr;

// A model that starts two jobs and is done.
class ModelWithJobs : public ScriptedBackend {
public:
    // The step handler goes by `step_`: at 0 it hands out the server, at 1 the build, and at 2 it
    // answers with text, which ends the run. The count is not raised at 2, so further steps get
    // the same text.
    ModelWithJobs() {
        const std::string user = R"("user":{"id":"ana","name":"Ana"})";
        on("POST /api/auth/google", R"({"success":true,"sessionToken":"token",)" + user + "}");
        on("GET /api/auth/me", R"({"success":true,)" + user + "}");
        on("POST /api/agent/step", [this](const ServedRequest&) {
            // The echoed line holds the word that `ready_when` names. `setsid` puts one sleep into
            // a session of its own, outside the job's, and `exec` turns the shell itself into the
            // other, so the pid of the shell goes on as the sleep.
            const Json server =
                           {{"command",
                             "echo Server is ready at port 5173; (setsid sleep 1000 &); exec sleep 1000"},
                            {"name", "dev server"},
                            {"ready_when", "ready"}},
                       build = {{"command", "echo 'main.c:3: error: x' >&2; exit 2"}, {"name", "build"}};
            if (step_ == 2) return reply(R"({"parts":[{"text":"Both are started."}]})");
            const Json& job = step_++ == 0 ? server : build;
            return reply(
                write_json({{"parts", {{{"functionCall", {{"name", "job_start"}, {"args", job}}}}}}}));
        });
    }

private:
    std::atomic<int> step_ = 0;
};

TEST(BackgroundJobsView, ShowsWhatRunsAndEndsIt) {
    VirtualDesktop desktop;
    ModelWithJobs backend;
    RunningProgram program({.backend_port = backend.port()});
    auto& page = program.page("main");
    page.run("shell.invoke('sign_in_with_token', { accessToken: 'google-token' })");
    page.wait_until("[...document.querySelectorAll('.item')]"
                    ".filter(item => item.textContent === 'Agents').map(item => item.click()).length");
    // `.runs` also has the class `.jobs`, so it is left out here to look at the list of jobs
    // alone.
    page.wait_until("!!document.querySelector('.jobs:not(.runs) .none')");
    page.picture("jobs-none");

    // The promise settles with the run's reply, so both jobs have been asked for when this
    // returns.
    page.run("shell.invoke('agent_run', { task: 'Start my server and build' }).then(reply => reply.text)");
    page.wait_until("document.querySelectorAll('.jobs .setting').length === 2");
    page.click(".jobs [aria-expanded]");
    page.wait_until("!!document.querySelector('.job-output')?.textContent.includes('5173')");
    EXPECT_THAT(page.text(".jobs:not(.runs)"), HasSubstr("Failed with exit code 2"));
    page.picture("jobs");

    // The server is started first and expected first in the list. Its pid is read before Stop is
    // pressed, to have it at hand when the job is over.
    const pid_t server = page.run("shell.invoke('agent_jobs_list').then(jobs => jobs[0].pid)").get<pid_t>();
    EXPECT_TRUE(is_running(server));
    page.wait_until("[...document.querySelectorAll('.jobs button')]"
                    ".filter(button => button.textContent === 'Stop').map(button => button.click()).length");
    page.wait_until("document.querySelector('.jobs:not(.runs)').textContent.includes('Stopped')");
    // Checked without a wait: the page may say "Stopped" no sooner than the process is gone.
    EXPECT_FALSE(is_running(server));
}

TEST(BackgroundJobs, EndWithTheProgram) {
    VirtualDesktop desktop;
    ModelWithJobs backend;
    RunningProgram program({.backend_port = backend.port()});
    auto& page = program.page("main");
    page.run("shell.invoke('sign_in_with_token', { accessToken: 'google-token' })");
    page.run("shell.invoke('agent_run', { task: 'Start my server and build' }).then(reply => reply.text)");
    const pid_t server = page.run("shell.invoke('agent_jobs_list').then(jobs => jobs[0].pid)").get<pid_t>();
    EXPECT_TRUE(is_running(server));
    // No wait follows here either, so the jobs must have ended by the time the program has exited.
    EXPECT_EQ(program.quit(), 0);
    EXPECT_FALSE(is_running(server));
}

TEST(BackgroundJobs, ThatOutlivedAKillEndAtTheNextStart) {
    VirtualDesktop desktop;
    ModelWithJobs backend;
    // Shared by both programs, so that the second can learn from it what the first left running.
    // Declared before them, it is also removed after them.
    const TestFolder home;
    RunningProgram killed({.backend_port = backend.port(), .home = &home});
    auto& page = killed.page("main");
    page.run("shell.invoke('sign_in_with_token', { accessToken: 'google-token' })");
    page.run("shell.invoke('agent_run', { task: 'Start my server and build' }).then(reply => reply.text)");
    const pid_t server = page.run("shell.invoke('agent_jobs_list').then(jobs => jobs[0].pid)").get<pid_t>();
    ::kill(killed.process().id(), SIGKILL); // it alone
    ASSERT_TRUE(killed.process().wait(30s));
    // If the server had died with the program, the last check would hold without the next start
    // doing anything.
    ASSERT_TRUE(is_running(server));

    const RunningProgram next({.backend_port = backend.port(), .home = &home});
    // The clearing up may still be under way when the program is ready to be driven, hence the
    // wait.
    EXPECT_TRUE(eventually([&] { return !is_running(server); }));
}

} // namespace
} // namespace zizo
