// Commands over thousands of files, from the call to its reply, against the same commands alone; how soon a
// stop is heard in them, and how long it takes to bring all back.

#include "agent/run/calls/perform_call.h"
#include "agent/tools/commands/run_command.h"
#include "agent/tools/files/undo.h"
#include "base/login_environment.h"
#include "measure.h"
#include "support/agent_at_work.h"

#include <thread>
#include <unistd.h>

namespace zizo {
namespace {

// Times shell jobs over many files, bare and through the agent's run_command tool, in a folder
// built anew for each run. measure() keeps one ManyFiles per job, so tools, file history and
// folder carry over between its steps. Their order counts: undone() takes back what the last
// with_agent() did, so it follows the rounds directly. The stops come last, since they rebuild the
// folder, and they are placed by the median time of the bare command.
struct Job {
    const char *name, *before, *line;
};
const Job jobs[] = {
    {"change 1,000 files in place", "for i in {1..1000}; do echo 'const a = 1' > $i.js; done",
     "sed -i 's/const/let/' *.js"},
    {"replace 5,000 files",
     "mkdir new; for i in {1..5000}; do echo old > $i.jpg; echo new > new/$i.jpg; done", "cp new/*.jpg ."},
    {"delete 5,000 files", "for i in {1..5000}; do echo dark > $i.jpg; done", "rm -f *.jpg"},
    {"unpack 20,000 files",
     "mkdir a; for i in {1..20000}; do echo $i > a/$i.txt; done; tar cf a.tar a; rm -r a", "tar xf a.tar"},
};

class ManyFiles {
public:
    // call() dereferences what find() gives, so both tools have to be registered first. The rule
    // lets run_command through for whatever line a job brings, as nobody here answers a question.
    ManyFiles() {
        add_command_tool(agent_.tools, agent_.guard_settings);
        add_undo_tool(agent_.tools, agent_.file_history, agent_.past_tasks, agent_.guard_settings);
        require(agent_.guard_settings.guard_set({.allow = {"run_command:*"}}).has_value(),
                "No rule was set.");
    }

    // Runs outside the timed part. The folder is emptied first, so that a run finds the same files
    // whether the one before it finished, was undone or was stopped halfway.
    void put(const Job& job) {
        fs::remove_all(folder_);
        fs::create_directories(folder_);
        run_alone(job.before);
        ::sync(); // or the command waits for the disk
    }
    double alone(const Job& job) {
        put(job);
        return milliseconds([&] { run_alone(job.line); });
    }
    double with_agent(const Job& job) {
        put(job);
        // Made before the clock starts, and kept for undone(), which runs under the same mandate
        // as the command it takes back.
        mandate_ = std::make_shared<Mandate>();
        return milliseconds([&] { call("run_command", {{"command", job.line}, {"cwd", folder_.string()}}); });
    }
    double undone() {
        return milliseconds([&] { call("undo_edit", Json::object()); });
    }
    // Gives the time from the request to stop until the call has returned, not the time of the
    // command. A command that is through before the stop just makes the join short.
    double stopped(const Job& job, double after) {
        put(job);
        // Has to be in place before the thread starts, because call() takes its token from here.
        stop_ = std::stop_source();
        std::jthread working(
            [&] { call("run_command", {{"command", job.line}, {"cwd", folder_.string()}}); });
        std::this_thread::sleep_for(std::chrono::duration<double, std::milli>(after));
        const double heard = milliseconds([&] {
            stop_.request_stop();
            working.join();
        });
        // A source once stopped stays so: the next call would begin stopped, and call() would let
        // its failure pass.
        stop_ = std::stop_source();
        return heard;
    }

private:
    void run_alone(const std::string& line) {
        const auto finished = run_process({{"bash", "-c", line}, folder_}, {.limit = 10min});
        require(finished && finished->succeeded(), line);
    }
    void call(const std::string& tool, const Json& arguments) {
        const ToolCallContext context{.run_id = "main",
                                      .user = user_,
                                      .stop = stop_.get_token(),
                                      .desktop = desktop_,
                                      .mandate = mandate_};
        const ToolOutcome outcome =
            perform_call(agent_.services, context, *agent_.tools.find(tool), arguments);
        // A failed call ends the benchmark, unless a stop was asked for, when failing is a fair
        // outcome.
        require(!outcome.failed() || stop_.stop_requested(), outcome.text);
    }

    // Stays above folder_ and user_, which are initialised from it.
    AgentAtWork agent_{system_clock()};
    const fs::path folder_ = agent_.home / "Documents";
    const UserSession user_ = agent_.backend.user();
    std::stop_source stop_;
    DesktopState desktop_;
    std::shared_ptr<Mandate> mandate_ = std::make_shared<Mandate>();
};

void measure(const Job& job) {
    ManyFiles files;
    std::vector<double> with_agent, by_themselves;
    for (int round = 0; round < 3; ++round) {
        by_themselves.push_back(files.alone(job));
        with_agent.push_back(files.with_agent(job));
    }
    const double alone = median(by_themselves);
    // The bound grows with the bare command: 400 ms alone allow 400 * 1.5 + 500 = 1100 ms.
    print_row(job.name, fmt::format("{:.0f} ms", median(with_agent)),
              fmt::format("{:.0f} ms", alone * 1.5 + 500), fmt::format("alone: {:.0f} ms", alone));
    print_row(fmt::format("undo: {}", job.name), fmt::format("{:.0f} ms", files.undone()), "5000 ms");
    // The slowest of three stops counts. With 400 ms alone they come after 200, 400 and 600 ms.
    double latest = 0;
    for (const double after : {0.5, 1.0, 1.5})
        latest = std::max(latest, files.stopped(job, after * alone));
    print_row(fmt::format("stop: {}", job.name), fmt::format("{:.0f} ms", latest), "200 ms");
}

} // namespace
} // namespace zizo

int main() {
    zizo::login_environment(); // the program reads it at its start
    for (const zizo::Job& job : zizo::jobs)
        zizo::measure(job);
}
