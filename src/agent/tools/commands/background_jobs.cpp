/*
 * Keeps the commands that run in the background, gives each a short id, and ends them with their
 * task or with the program. start() puts a job into jobs_, and the others reach it there by shared
 * pointer, so one still in use outlives its removal from the list. Process trees that a stopped
 * task leaves behind are no jobs: left_running_ holds just their marks, by which agent_job_stop()
 * can end them later. One mutex guards both collections and finished_. A thread can't lock it
 * twice, so whoever calls all() or find() does so without holding it.
 */
#include "agent/tools/commands/background_jobs.h"

#include "base/encoding.h"
#include "base/process_tree.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <thread>

namespace zizo {

namespace {

constexpr std::size_t most_jobs = 8, most_ended = 32; // each holds descriptors and what it said
constexpr auto time_to_save = 800ms;

Result<ChildProcess> start_process(const CommandRequest& request) {
    using enum ChildProcess::Stream;
    // Errors go into the same stream as the output, so a job has a single text to read and one
    // count of places in it.
    auto process = ChildProcess::start(request.process(), {.error = same_as_output});
    if (!process) return fail("failed to start: " + process.error().sentence);
    return process;
}

// Before anybody has signed in, nobody knows whose it is.
bool belongs_to(std::string_view user, const BackgroundJob& job) {
    return job.description.user.empty() || job.description.user == user;
}

JobSummary summary_of(const RunningTree& tree, std::string id) {
    const auto words = split_words(tree.command);
    const std::string program = words.empty() ? "" : fs::path(words.front()).filename().string();
    return {.job_id = std::move(id),
            .name = truncate_ellipsis(program, 24),
            .command = truncate_ellipsis(tree.command, 120)};
}

} // namespace

std::vector<BackgroundJobs::Job> BackgroundJobs::all() {
    constexpr auto remembered_for = 1800s;
    const auto now = clock_.steady_now();
    std::vector<Job> forgotten; // outlive the lock: each has a thread to come to its end
    const std::lock_guard held(lock_);
    // Counts down as jobs are dropped, so the oldest go first. With 34 ended jobs the first two
    // are dropped, at 34 and 33; the third sees 32 and stays, unless its end was seen 1800 seconds
    // ago or more. A job whose end nobody has seen yet is neither counted nor dropped.
    auto ended = std::ranges::count_if(jobs_, [](const Job& job) { return job->end_seen().has_value(); });
    std::erase_if(jobs_, [&](Job& job) {
        const auto end_seen = job->end_seen();
        if (!end_seen || (now - *end_seen < remembered_for && std::cmp_less_equal(ended, most_ended)))
            return false;
        --ended;
        forgotten.push_back(std::move(job));
        return true;
    });
    return jobs_;
}

std::size_t BackgroundJobs::running_job_count() {
    return std::ranges::count_if(all(), &BackgroundJob::is_running);
}

bool BackgroundJobs::is_finished() const {
    const std::lock_guard held(lock_);
    return finished_;
}

std::string BackgroundJobs::note_left_running(const std::string& mark) {
    const std::lock_guard held(lock_);
    return left_running_.emplace(free_id(), mark).first->first;
}

std::optional<std::string> BackgroundJobs::mark_of_left_running(const std::string& id) const {
    const std::lock_guard held(lock_);
    const auto left = left_running_.find(id);
    return left == left_running_.end() ? std::nullopt : std::optional(left->second);
}

// Three random bytes make six hex digits, of which the first is cut off: 0x12 0x34 0x56 gives
// "j23456". Both collections are searched, so an id means either a job or a tree left running, and
// not both.
std::string BackgroundJobs::free_id() const {
    const auto is_taken = [&](std::string_view id) {
        return std::ranges::any_of(jobs_, [&](const Job& job) { return job->description.id == id; }) ||
               left_running_.contains(std::string(id));
    };
    std::string id;
    do
        id = "j" + hex_encode(random_bytes(3)).substr(1);
    while (is_taken(id));
    return id;
}

Result<BackgroundJobs::Job> BackgroundJobs::start(std::string name, std::string run_id, std::string mandate,
                                                  CommandRequest request) {
    // Has to come before the lock below, which all() takes itself.
    all(); // forgets what ended long ago
    std::string user = present_user_();
    // Held from the look at finished_ until the job is in the list. stop_all() therefore either
    // finds the new job there or has already made this call fail.
    const std::lock_guard held(lock_);
    const std::size_t running = std::ranges::count_if(jobs_, &BackgroundJob::is_running);
    if (finished_) return fail("The program is about to end.");
    if (running >= most_jobs)
        return fail(
            fmt::format("{} jobs are already running. job_stop one you no longer need first.", most_jobs));
    ChildProcess process = TRY(start_process(request));
    return jobs_.emplace_back(std::make_shared<BackgroundJob>(
        BackgroundJob::Description{free_id(), std::move(name), std::move(run_id), std::move(mandate),
                                   std::move(request), std::move(user), one_has_ended_},
        std::move(process), clock_));
}

// Another user's job gives the same failure as one that doesn't exist.
Result<BackgroundJobs::Job> BackgroundJobs::find(std::string_view written) const {
    const std::string_view id = trim(written);
    if (id.empty()) return fail("job_id is required (job_start returned it; job_list shows all).");
    const std::string user = present_user_();
    const std::lock_guard held(lock_);
    const auto found = std::ranges::find_if(
        jobs_, [&](const Job& job) { return job->description.id == id && belongs_to(user, *job); });
    if (found != jobs_.end()) return *found;
    return fail(fmt::format("No job named {}. job_list shows the jobs that exist.", id));
}

std::optional<std::string> BackgroundJobs::folder_of(std::string_view id) const {
    const auto job = find(id);
    if (!job) return std::nullopt;
    return (*job)->description.request.line->runs().folder;
}

void BackgroundJobs::stop_all() {
    std::vector<Job> jobs;
    {
        // The flag and the copy belong under one lock, or a job could start between them and be
        // missed. The stops themselves run without it, and the function returns when all are done,
        // because each jthread joins as the vector is destroyed.
        const std::lock_guard held(lock_);
        finished_ = true;
        jobs = jobs_;
    }
    std::vector<std::jthread> stops; // at once, for the program has little time left
    for (const Job& job : jobs)
        if (job->is_running()) stops.emplace_back([job] { job->stop(); });
}

BackgroundJobs::Left BackgroundJobs::end_of_task(std::string_view mandate,
                                                 const std::set<pid_t>& processes_with_windows) {
    // When the program ends all runs stop too, but not at the user's word.
    const auto trees =
        is_finished() ? std::vector<RunningTree>() : process_trees_with(task_variable, mandate);
    Left left;
    std::vector<std::jthread> stops; // at once: each may need a moment to close its files
    std::set<pid_t> jobs;
    for (const Job& job : all()) {
        if (job->description.mandate != mandate || !job->is_running()) continue;
        // Remembered so that the loop over the trees passes over what this one has dealt with.
        jobs.insert(pid_t(job->summary().pid));
        // The summary is taken before the stop begins, so it shows the job as it was until then.
        const bool is_server = job->summary().is_server;
        (is_server ? left.running : left.ended).push_back(job->summary());
        if (!is_server) stops.emplace_back([job] { job->stop(); });
    }
    for (const RunningTree& tree : trees) {
        const auto holds_one_of = [&](const std::set<pid_t>& others) {
            return std::ranges::any_of(tree.processes, [&](pid_t id) { return others.contains(id); });
        };
        if (holds_one_of(jobs)) continue;
        // A tree that goes on gets an id by which it can be stopped later; one that is ended has
        // an empty id, for nothing is left to stop.
        const bool goes_on = serves_others(tree) || holds_one_of(processes_with_windows);
        (goes_on ? left.running : left.ended)
            .push_back(summary_of(tree, goes_on ? note_left_running(tree.mark) : ""));
        if (!goes_on) stops.emplace_back([mark = tree.mark] { end_process_tree(0, mark, time_to_save); });
    }
    return left;
}

std::vector<JobSummary> BackgroundJobs::agent_jobs_list() {
    std::vector<JobSummary> summaries;
    for (const std::string user = present_user_(); const Job& job : all())
        if (belongs_to(user, *job)) summaries.push_back(job->summary());
    return summaries;
}

Result<std::string> BackgroundJobs::agent_job_output(const std::string& job_id) const {
    // A limit in characters, applied to the end of what the job still keeps, so the newest output
    // is what remains.
    constexpr std::size_t most = 40'000;
    const Job job = TRY(find(job_id));
    return std::string(last_characters(job->look().text, most));
}

Result<> BackgroundJobs::agent_job_stop(const std::string& job_id) const {
    // Looked up first, since find() knows only jobs and would fail for the id of a tree left
    // running.
    if (const auto mark = mark_of_left_running(job_id))
        return end_process_tree(0, *mark, time_to_save) ? Result<>()
                                                        : fail("The system did not let Zizo end it.");
    const Job job = TRY(find(job_id));
    if (!job->stop())
        return fail(fmt::format("The system did not let Zizo end \"{}\".", job->description.name));
    return {};
}

} // namespace zizo
