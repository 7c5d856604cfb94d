// The agent's commands and background jobs against the same programs without an agent.

#include "agent/run/calls/perform_call.h"
#include "agent/tools/commands/background_jobs.h"
#include "agent/tools/commands/run_command.h"
#include "base/files.h"
#include "base/login_environment.h"
#include "measure.h"
#include "support/agent_at_work.h"
#include "support/tool_calls.h"

#include <sys/wait.h>

#include <spawn.h>
#include <unistd.h>

namespace zizo {
namespace {

// The yardstick: bash started with as little around it as possible, its output read to the end and
// thrown away.
void run_bash_and_read_it(const char* line) {
    int ends[2];
    if (::pipe(ends) != 0) return;
    // The child gets the pipe as its output and closes everything from 3 on. The parent also has
    // to close its writing end before it reads, or the end of the output would never come.
    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    ::posix_spawn_file_actions_addclosefrom_np(&actions, 3);
    const char* arguments[] = {"bash", "-c", line, nullptr};
    pid_t id = 0;
    ::posix_spawnp(&id, "bash", &actions, nullptr, const_cast<char**>(arguments), environ);
    ::posix_spawn_file_actions_destroy(&actions);
    ::close(ends[1]);
    static char buffer[64 * 1024];
    // Ends when the last process that holds the writing end has closed it, not already when bash
    // exits.
    while (::read(ends[0], buffer, sizeof buffer) > 0)
        continue;
    ::close(ends[0]);
    ::waitpid(id, nullptr, 0);
}

// VmHWM is the largest resident memory so far, in kB. The 6 skips the label itself, and atof
// passes over the blanks and stops at the unit: 20480 kB gives 20.
double peak_memory_in_mb() {
    const std::string status = read_file("/proc/self/status").value_or("");
    return std::atof(status.c_str() + status.find("VmHWM:") + 6) / 1024;
}

// From the model's call to its reply: judged, watched and looked at afterwards.
void measure_whole_way() {
    HurriedClock clock;
    AgentAtWork agent(clock);
    add_command_tool(agent.tools, agent.guard_settings);
    const UserSession user = agent.backend.user();
    DesktopState desktop;
    const std::string run_id = "main:1";
    const ToolCallContext context{.run_id = run_id, .user = user, .stop = {}, .desktop = desktop};
    const fs::path plain = agent.home / "plain", repository = agent.home / "repository";
    fs::create_directories(plain);
    fs::create_directories(repository);
    // One commit, so that the repository has a state to compare with. Name and address are given
    // on the line, as the machine's git may have none set.
    run_bash_and_read_it(("cd '" + repository.string() +
                          "' && git init -q && touch a && git add a && "
                          "git -c user.name=a -c user.email=a commit -qm a")
                             .c_str());
    // The same command in two folders; the difference between the rows is what the repository
    // adds.
    for (const auto& [what, folder, reach] :
         {std::tuple("a plain command, judged and watched", plain, "+10 ms"),
          std::tuple("the same in a small repository", repository, "+25 ms")}) {
        const std::string line = "cd '" + folder.string() + "'; touch b";
        const auto times = compare(
            100,
            [&] {
                // Goes through perform_call instead of the tool itself, because the judging and
                // watching around the tool are what is measured.
                perform_call(agent.services, context, *agent.tools.find("run_command"),
                             Json{{"command", "touch b"}, {"cwd", folder.string()}});
            },
            [&] { run_bash_and_read_it(line.c_str()); });
        const double ours = median(times.ours), theirs = median(times.theirs);
        print_row(what, fmt::format("{:.1f} ms, {:+.1f} ms", ours, ours - theirs), reach,
                  fmt::format("bash -c touch: {:.1f} ms", theirs));
    }
}

void measure() {
    const GuardSettings settings(std::nullopt);
    BackgroundJobs jobs;
    ToolCalls agent;
    add_command_tool(agent.tools, settings);
    add_job_tools(agent.tools, jobs, settings);
    login_environment(); // the program reads it at its start

    // true does nothing, so what remains after subtracting bash is the cost of the tool.
    const auto command = compare(
        200, [&] { agent.call("run_command", {{"command", "true"}}); }, [] { run_bash_and_read_it("true"); });
    const double alone = median(command.theirs), with_agent = median(command.ours);
    print_row("run_command, true", fmt::format("{:.1f} ms, {:+.1f} ms", with_agent, with_agent - alone),
              "+5 ms", fmt::format("bash -c true: {:.1f} ms", alone));

    // The zero bytes are turned into letters, so that the job's output is text, in one line of 100
    // MB.
    const char* line = "head -c 100000000 /dev/zero | tr '\\0' x";
    // wait_ms 0 lets job_start return at once, and the loop reads until the job no longer runs.
    // The text to wait for never occurs in an output of nothing but x, so no read ends early
    // because of it.
    const auto follow_a_job = [&] {
        Json read = agent.call("job_start", {{"command", line}, {"wait_ms", 0}}).data;
        while (read["running"] == true)
            read =
                agent
                    .call("job_read", {{"job_id", read["job_id"]}, {"until", "the end"}, {"wait_ms", 60'000}})
                    .data;
    };
    // The peak never falls. It has to be taken around the first job alone, before the comparison
    // below runs twenty more, and the difference shows only what goes beyond the earlier peak.
    const double before = peak_memory_in_mb();
    follow_a_job();
    const double memory = peak_memory_in_mb() - before;
    const auto job = compare(20, follow_a_job, [&] { run_bash_and_read_it(line); });
    const double pipe = median(job.theirs), followed = median(job.ours);
    // The second number is a ratio: 150 ms against 100 ms for the pipe gives 1.50.
    print_row("job_read, following 100 MB", fmt::format("{:.0f} ms, {:.2f}", followed, followed / pipe),
              "1.5", fmt::format("reading the pipe: {:.0f} ms", pipe));
    print_row("memory that this takes", fmt::format("{:.1f} MB", memory), "10 MB");
}

} // namespace
} // namespace zizo

int main() {
    // Goes first because of the peak memory: a higher peak left by the other function would hide
    // what following the job takes.
    zizo::measure();
    zizo::measure_whole_way();
}
