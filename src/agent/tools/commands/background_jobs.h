#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/tool.h"
#include "agent/tools/commands/background_job.h"

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// All jobs of the program. They end with it. From any thread.
class BackgroundJobs {
public:
    using Job = std::shared_ptr<BackgroundJob>;

    using WhoIsThere = std::function<std::string()>; // the present user's id
    explicit BackgroundJobs(
        const Clock& clock = system_clock(), std::function<void()> one_has_ended = {},
        WhoIsThere present_user = [] { return std::string(); })
        : clock_(clock), one_has_ended_(std::move(one_has_ended)), present_user_(std::move(present_user)) {}
    ~BackgroundJobs() { stop_all(); }

    Result<Job> start(std::string name, std::string run_id, std::string mandate, CommandRequest request);
    Result<Job> find(std::string_view id) const; // among the present user's
    std::vector<Job> all(); // everybody's, the oldest first; what ended long ago is forgotten
    std::size_t running_job_count();
    std::optional<std::string> folder_of(std::string_view id) const; // where its command leads it
    void stop_all();                                                 // no other starts any more

    // When the user stops a task: its jobs end with it, and so does what its commands have left running.
    // Servers go on, for others may use them, and so does what was left in a window: the user may be at work
    // there.
    struct Left {
        std::vector<JobSummary> ended, running;
    };
    Left end_of_task(std::string_view mandate, const std::set<pid_t>& processes_with_windows = {});

    // For the pages, and for the present user alone: jobs go on when he leaves.
    std::vector<JobSummary> agent_jobs_list();
    Result<std::string> agent_job_output(const std::string& job_id) const;
    Result<> agent_job_stop(const std::string& job_id) const; // also one that was left running

private:
    bool is_finished() const;
    std::string note_left_running(const std::string& mark); // gives its id
    std::optional<std::string> mark_of_left_running(const std::string& id) const;
    std::string free_id() const; // under the lock

    const Clock& clock_;
    const std::function<void()> one_has_ended_;
    const WhoIsThere present_user_;
    mutable std::mutex lock_;
    std::vector<Job> jobs_;                           // in the order of their start
    std::map<std::string, std::string> left_running_; // by such an id, the mark of its processes
    bool finished_ = false;
};

// job_start, job_read, job_write, job_stop and job_list.
void add_job_tools(ToolSet& tools, BackgroundJobs& jobs, const GuardSettings& settings);

} // namespace zizo
