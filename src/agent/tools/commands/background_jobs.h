#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/tool.h"
#include "agent/tools/commands/background_job.h"

#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// All jobs of the program. They end with it, but for those that were left running for the user. From any
// thread.
class BackgroundJobs {
public:
    using Job = std::shared_ptr<BackgroundJob>;

    explicit BackgroundJobs(const Clock& clock = system_clock()) : clock_(clock) {}
    ~BackgroundJobs() { stop_all(); }

    Result<Job> start(std::string name, std::string run_id, std::string mandate, CommandRequest request);
    // For the user, also when the program has ended. No list shows it.
    Result<JobSummary> leave_running(std::string run_id, std::string mandate, const CommandRequest& request,
                                     const fs::path& log);
    Result<Job> find(std::string_view id) const;
    std::vector<Job> all(); // the oldest first; what ended long ago is forgotten
    std::size_t running_job_count();
    std::optional<std::string> folder_of(std::string_view id) const; // where its command leads it
    void stop_all();                                                 // no other starts any more

    // When the user stops a task: what it has started ends with it. Servers go on, for others may use them,
    // and so does what was left running in a window: the user may be at work there.
    struct Left {
        std::vector<JobSummary> ended, running;
    };
    Left end_of_task(std::string_view mandate, const std::set<pid_t>& processes_with_windows = {});

    // For the pages.
    std::vector<JobSummary> agent_jobs_list();
    Result<std::string> agent_job_output(const std::string& job_id) const;
    Result<> agent_job_stop(const std::string& job_id) const; // also one that was left running

private:
    struct LeftRunning {
        std::string mandate;
        JobSummary summary;
        ChildProcess process; // let go of
    };
    std::vector<std::shared_ptr<LeftRunning>> all_left_running() const;
    std::string free_id() const; // under the lock

    const Clock& clock_;
    mutable std::mutex lock_;
    std::vector<Job> jobs_; // in the order of their start
    std::vector<std::shared_ptr<LeftRunning>> left_running_;
    bool finished_ = false;
};

// job_start, job_read, job_write, job_stop and job_list.
void add_job_tools(ToolSet& tools, BackgroundJobs& jobs, const GuardSettings& settings);

} // namespace zizo
