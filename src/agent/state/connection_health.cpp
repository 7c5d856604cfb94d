/*
 * Records how calls to the backend end, in memory first and then on disk. The record methods hand
 * an edit to change(), which loads the file on first use, applies the edit under the lock and
 * decides whether to save now. Later reads are answered from memory.
 */
#include "agent/state/connection_health.h"

#include "base/log.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr std::size_t longest_error = 240;
constexpr auto least_between_saves = 20s; // as long as all goes well

} // namespace

ConnectionHealth::ConnectionHealth(const std::optional<fs::path>& folder, Clock& clock)
    : file_(folder, "connection.json", SafeFrom::crashes), clock_(clock) {}

void ConnectionHealth::record_success(std::string_view backend_url, Milliseconds latency,
                                      const std::optional<std::string>& prompt_version) {
    // Asked before change() is called, as state() takes the same lock, and a thread cannot take
    // this mutex twice.
    const bool recovered = state().consecutive_failures > 0;
    change(recovered ? Save::now : Save::from_time_to_time, [&](ConnState& state) {
        state.backend_url = backend_url;
        state.last_ok_ms = clock_.unix_milliseconds();
        state.last_latency_ms = latency.count();
        state.consecutive_failures = 0;
        if (prompt_version) state.prompt_version = prompt_version;
        ++state.ok_total;
    });
}

void ConnectionHealth::record_failure(std::string_view backend_url, std::string_view error) {
    change(Save::now, [&](ConnState& state) {
        state.backend_url = backend_url;
        state.last_error = truncate_ellipsis(error, longest_error);
        state.last_error_ms = clock_.unix_milliseconds();
        ++state.consecutive_failures;
        ++state.fail_total;
    });
}

void ConnectionHealth::record_health_ok(std::string_view backend_url, Milliseconds latency) {
    // The failure count stays, so the next successful model step still counts as a recovery and is
    // saved at once.
    change(Save::now, [&](ConnState& state) {
        state.backend_url = backend_url;
        state.last_ok_ms = clock_.unix_milliseconds();
        state.last_latency_ms = latency.count();
    });
}

ConnState ConnectionHealth::state() const {
    const std::lock_guard held(lock_);
    if (!state_) state_ = file_.get();
    return *state_;
}

void ConnectionHealth::change(Save when, const std::function<void(ConnState&)>& edit) {
    const std::lock_guard held(lock_);
    if (!state_) state_ = file_.get();
    edit(*state_);
    const auto now = clock_.steady_now();
    // A skipped save loses nothing while the program runs: with successes at 0, 5 and 21 seconds,
    // the second stays in memory and the third writes both.
    if (when == Save::from_time_to_time && saved_at_ && now - *saved_at_ < least_between_saves) return;
    // Set before the write, so a disk that fails is not tried again at each success.
    saved_at_ = now;
    if (const auto saved = file_.change([&](ConnState& state) { state = *state_; }); !saved)
        log("agent", "connection.json: " + saved.error().sentence);
}

std::string format_ago(std::optional<std::int64_t> unix_milliseconds, const Clock& clock) {
    if (!unix_milliseconds) return "never";
    const Milliseconds age(clock.unix_milliseconds() - *unix_milliseconds);
    // A time in the future counts as 0 seconds. Otherwise 89 seconds give "89s ago", 90 give 90 /
    // 60, so "1 min ago", and 48 hours give "2 days ago".
    const std::int64_t seconds = std::max<std::int64_t>(age / 1s, 0);
    if (age < 90s) return fmt::format("{}s ago", seconds);
    if (age < 90min) return fmt::format("{} min ago", seconds / 60);
    if (age < 48h) return fmt::format("{} h ago", seconds / 3600);
    return fmt::format("{} days ago", seconds / 86400);
}

} // namespace zizo
