#pragma once

#include "base/clock.h"
#include "base/files.h"
#include "base/record.h"

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

namespace zizo {

// How the link to the browser did, over all starts of the program. Times are Unix milliseconds.
struct BridgeHistory {
    std::optional<std::int64_t> last_connected_ms, last_paired_ms;
    std::optional<std::string> paired_via;
    std::optional<std::int64_t> last_disconnected_ms;
    std::uint64_t connects_total = 0, pairs_total = 0;
    std::optional<std::string> last_link_failure;
    std::optional<std::int64_t> last_link_failure_ms;
    std::uint64_t tasks_ok = 0, tasks_failed = 0, tasks_timed_out = 0;
    std::optional<std::string> last_task_error;
    std::optional<std::int64_t> last_task_error_ms;
    std::uint32_t consecutive_task_failures = 0;
    std::optional<std::uint64_t> last_task_secs;

    FIELDS(BridgeHistory, last_connected_ms, last_paired_ms, paired_via, last_disconnected_ms, connects_total,
           pairs_total, last_link_failure, last_link_failure_ms, tasks_ok, tasks_failed, tasks_timed_out,
           last_task_error, last_task_error_ms, consecutive_task_failures, last_task_secs)
};

// Kept in bridge_memory.json: links and failures at once, the rest from time to time. From any thread but the
// window's.
class BridgeMemory {
public:
    BridgeMemory(const std::optional<fs::path>& folder, Clock& clock);

    void record_connection();
    void record_disconnection();
    void record_link(std::string_view via);
    void record_link_refusal(std::string_view reason);
    void bridge_memory_task_finished(std::chrono::seconds duration);
    void bridge_memory_task_failed(const Failure& failure); // one that was cancelled is none

    BridgeHistory state() const;

private:
    enum class Save { now, from_time_to_time };
    void change(Save when, const std::function<void(BridgeHistory&)>& edit);

    StateFile<BridgeHistory> file_;
    Clock& clock_;
    mutable std::mutex lock_;
    std::optional<BridgeHistory> state_; // newer than the file
    std::optional<std::chrono::steady_clock::time_point> saved_at_;
};

} // namespace zizo
