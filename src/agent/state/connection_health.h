#pragma once

#include "base/clock.h"
#include "base/files.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// How the link to the backend has been behaving. Times are Unix milliseconds.
struct ConnState {
    std::string backend_url;
    std::optional<std::int64_t> last_ok_ms{};
    std::optional<std::string> last_error{}; // stays when the link recovers
    std::optional<std::int64_t> last_error_ms{};
    std::uint32_t consecutive_failures = 0; // since the last successful model step
    std::optional<std::uint64_t> last_latency_ms{};
    std::optional<std::string> prompt_version{}; // of the backend's instructions
    std::uint64_t ok_total = 0;                  // model steps alone
    std::uint64_t fail_total = 0;

    FIELDS(ConnState, backend_url, last_ok_ms, last_error, last_error_ms, consecutive_failures,
           last_latency_ms, prompt_version, ok_total, fail_total)
};

// Kept in connection.json, so that a run knows of trouble before its start. From any thread.
class ConnectionHealth {
public:
    explicit ConnectionHealth(const std::optional<fs::path>& folder, Clock& clock = system_clock());

    // A model step, or a health check that failed.
    void record_success(std::string_view backend_url, Milliseconds latency,
                        const std::optional<std::string>& prompt_version);
    void record_failure(std::string_view backend_url, std::string_view error);
    void record_health_ok(std::string_view backend_url, Milliseconds latency);

    ConnState state() const;

private:
    enum class Save { now, from_time_to_time };
    void change(Save when, const std::function<void(ConnState&)>& edit);

    StateFile<ConnState> file_;
    Clock& clock_;
    mutable std::mutex lock_;
    mutable std::optional<ConnState> state_; // newer than the file
    std::optional<std::chrono::steady_clock::time_point> saved_at_;
};

// "5s ago", "12 min ago", "never".
std::string format_ago(std::optional<std::int64_t> unix_milliseconds, const Clock& clock = system_clock());

} // namespace zizo
