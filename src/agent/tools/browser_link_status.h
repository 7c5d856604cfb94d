#pragma once

#include "base/clock.h"
#include "base/json.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace zizo {

// How the link to the browser extension stands, and how it did lately. Times are Unix milliseconds.
struct BrowserLinkStatus {
    std::uint64_t browsers = 0, paired_browsers = 0; // connections that are open now
    bool connected = false, paired = false;          // the current one, and whether it is linked to us
    std::optional<std::string> linked_via{};         // "code" or "account"
    std::uint16_t port = 0;
    std::uint64_t tasks_in_flight = 0;

    // From earlier starts of the program, too.
    std::uint64_t times_connected = 0;
    std::optional<std::int64_t> last_connected_ms{}, last_disconnected_ms{}, last_paired_ms{};
    std::optional<std::string> paired_via{}, last_link_refusal{}; // the refusal's reason code
    std::uint64_t tasks_done = 0, tasks_failed = 0, tasks_timed_out = 0, failure_streak = 0;
    std::optional<std::uint64_t> last_task_seconds{};
    std::optional<std::string> last_task_error{};
    std::optional<std::int64_t> last_task_error_ms{};
};

// Both for the model: all of it, and what would help where something is wrong.
Json browser_link_report(const BrowserLinkStatus& link, const Clock& clock);
std::vector<std::string> browser_link_tips(const BrowserLinkStatus& link, const Clock& clock);
// What a run should know before its first step; mostly nothing.
std::string browser_link_trouble(const BrowserLinkStatus& link, const Clock& clock);

} // namespace zizo
