#pragma once

#include "agent/tools/commands/command_request.h"
#include "base/clock.h"
#include "base/process.h"
#include "base/record.h"

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>

namespace zizo {

struct JobSummary {
    std::string job_id, name, command, cwd;
    std::int64_t pid = 0;
    bool running = true;
    std::optional<int> exit_code{};
    std::int64_t seconds = 0; // since its start, also when it has ended
    std::string source{};     // the run that started it
    std::uint64_t unread_bytes = 0;
    std::string mandate{};          // for which it was started
    bool has_failed_unread = false; // and the agent hasn't looked since
    bool is_server = false;         // it was ready, or listens on a port

    FIELDS(JobSummary, job_id, name, command, cwd, pid, running, exit_code, seconds, source, unread_bytes)
};

// A command that keeps running while the agent does other work. From any thread. A place in its output counts
// from its first byte, also when that has been dropped: only the newest 512 KiB are kept.
class BackgroundJob {
public:
    using Time = std::chrono::steady_clock::time_point;
    struct Description {
        std::string id, name, source; // the source is the run that starts it
        std::string mandate;          // for which it does so
        CommandRequest request;
        std::string user{};                // whose it is
        std::function<void()> has_ended{}; // is told so, in a thread of the job's
    };

    BackgroundJob(Description description, ChildProcess process, const Clock& clock);
    ~BackgroundJob(); // as stop()

    const Description description;

    // What it said from a place on, without escape sequences, and how it stood then.
    struct Look {
        std::string text;
        std::uint64_t end = 0; // the place behind the text
        bool running = true;
        std::optional<int> exit_code; // -1 when it was stopped
        bool matched = false;         // the awaited text is in it

        std::optional<bool> ended_well() const; // none: it runs, or somebody has ended it
    };
    Look look(std::uint64_t from = 0, const std::optional<std::string>& awaited = {});
    // Returns when the awaited text is there, or without one when it has said something and pauses; also when
    // it ends, after the time and on a stop.
    Look wait_output(std::uint64_t from, Milliseconds limit, const std::optional<std::string>& awaited,
                     std::stop_token stop);
    std::uint64_t output_end() const;

    // How far the agent has read. All its runs share the place.
    std::uint64_t read_until() const;
    void was_read(const Look& look);

    Result<> write(std::string_view input, std::stop_token stop);
    bool stop(); // with everything that it started; false: the system did not let us

    bool is_running();
    void note_ready();                    // it has said what was awaited of it
    std::optional<Time> end_seen() const; // when somebody first learned of its end
    JobSummary summary();

private:
    void follow(std::stop_token stop);
    std::size_t read_piece(Milliseconds limit, std::stop_token stop = {});
    void drop_old_output(); // these two under the lock
    bool note_state();      // whether it runs

    const Clock& clock_;
    const Time started_;
    ChildProcess process_;

    mutable std::mutex lock_; // for all below
    std::condition_variable_any changed_;
    std::string newest_output_; // somewhat more than is shown, so that it is seldom moved
    std::uint64_t output_end_ = 0, read_until_ = 0;
    bool is_end_read_ = false;
    Time last_output_{};
    bool ended_ = false, stopped_ = false, was_ready_ = false;
    std::optional<int> exit_code_;
    std::optional<Time> end_seen_;

    std::jthread follower_; // last, for it uses all others
};

} // namespace zizo
