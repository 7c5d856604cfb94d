#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/tool.h"
#include "agent/tools/commands/background_job.h"

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// All jobs of the program. They end with it. From any thread.
class BackgroundJobs {
public:
    using Job = std::shared_ptr<BackgroundJob>;

    explicit BackgroundJobs(const Clock& clock = system_clock()) : clock_(clock) {}
    ~BackgroundJobs() { stop_all(); }

    Result<Job> start(std::string name, std::string run_id, std::string mandate, CommandRequest request);
    Result<Job> find(std::string_view id) const;
    std::vector<Job> all(); // the oldest first; what ended long ago is forgotten
    std::size_t running_job_count();
    std::optional<std::string> folder_of(std::string_view id) const; // where its command leads it
    void stop_all();                                                 // no other starts any more

    // When the user stops a task: what it has started ends with it. Servers go on, for others may use them.
    struct Left {
        std::vector<JobSummary> ended, servers;
    };
    Left end_of_task(std::string_view mandate);

    // For the pages.
    std::vector<JobSummary> agent_jobs_list();
    Result<std::string> agent_job_output(const std::string& job_id) const;
    Result<> agent_job_stop(const std::string& job_id) const;

private:
    const Clock& clock_;
    mutable std::mutex lock_;
    std::vector<Job> jobs_; // in the order of their start
    bool finished_ = false;
};

// job_start, job_read, job_write, job_stop and job_list.
void add_job_tools(ToolSet& tools, BackgroundJobs& jobs, const GuardSettings& settings);

} // namespace zizo
