#include "agent/tools/browser_link_status.h"

#include "agent/state/connection_health.h"
#include "base/outside_text.h"

#include <fmt/format.h>

#include <cmath>

namespace zizo {

namespace {

Json success_rate(const BrowserLinkStatus& link) {
    const auto ended = link.tasks_done + link.tasks_failed;
    if (ended == 0) return nullptr;
    return std::round(100.0 * double(link.tasks_done) / double(ended));
}

std::string tip_for_unlinked_browser(const BrowserLinkStatus& link) {
    if (link.last_link_refusal == "different_account")
        return "The extension is signed in to a DIFFERENT Zizo account than this desktop. Sign in to the "
               "same account in both, or enter the pairing code (extension settings -> Agents -> Browser "
               "link).";
    if (link.last_link_refusal == "desktop_signed_out")
        return "Zuze Vuvurar is signed out, so it cannot verify the extension. Sign in here first.";
    return "A browser is connected but not linked. Sign in to the extension with the same account as this "
           "desktop (it links automatically), or enter the pairing code.";
}

std::string tip_for_missing_browser(const BrowserLinkStatus& link, const Clock& clock) {
    constexpr Milliseconds a_moment = 15min;
    if (!link.last_connected_ms)
        return "No browser extension has ever connected to this desktop. Install Vere Dedovaz in "
               "Chrome/Edge/Comet and sign in; the desktop must be running first.";
    if (link.last_disconnected_ms &&
        clock.unix_milliseconds() - *link.last_disconnected_ms < a_moment.count())
        return fmt::format(
            "The extension disconnected {} - the browser was probably closed or its background worker is "
            "asleep. Opening the browser reconnects it within a few seconds.",
            format_ago(link.last_disconnected_ms, clock));
    return "The browser extension is not connected right now. Open the browser with Vere Dedovaz installed; "
           "short web steps can be done without it (open_url + find_elements + read_app_content).";
}

} // namespace

Json browser_link_report(const BrowserLinkStatus& link, const Clock& clock) {
    const Json tasks = {{"done", link.tasks_done},
                        {"failed", link.tasks_failed},
                        {"timed_out", link.tasks_timed_out},
                        {"success_rate", success_rate(link)},
                        {"failure_streak", link.failure_streak},
                        {"last_duration_secs", to_json_value(link.last_task_seconds)}};
    const Json history = {{"times_connected", link.times_connected},
                          {"last_connected", format_ago(link.last_connected_ms, clock)},
                          {"last_disconnected", format_ago(link.last_disconnected_ms, clock)},
                          {"last_paired", format_ago(link.last_paired_ms, clock)},
                          {"paired_via", to_json_value(link.paired_via)},
                          {"last_link_refusal", to_json_value(link.last_link_refusal)},
                          {"delegated_tasks", tasks},
                          {"last_task_error", to_json_value(link.last_task_error)},
                          {"last_task_error_at", format_ago(link.last_task_error_ms, clock)}};
    return {{"browsers", link.browsers},
            {"paired_browsers", link.paired_browsers},
            {"connected", link.connected},
            {"paired", link.paired},
            {"linked_via", to_json_value(link.linked_via)},
            {"port", link.port},
            {"tasks_in_flight", link.tasks_in_flight},
            {"history", history}};
}

std::vector<std::string> browser_link_tips(const BrowserLinkStatus& link, const Clock& clock) {
    std::vector<std::string> tips;
    if (!link.connected)
        tips.push_back(tip_for_missing_browser(link, clock));
    else if (!link.paired)
        tips.push_back(tip_for_unlinked_browser(link));
    if (link.failure_streak >= 2)
        tips.push_back(fmt::format("The last {} delegated browser tasks failed (latest: {}). Prefer smaller, "
                                   "self-contained browser instructions, or do short web steps yourself.",
                                   link.failure_streak, link.last_task_error.value_or("")));
    return tips;
}

std::string browser_link_trouble(const BrowserLinkStatus& link, const Clock& clock) {
    const auto within = [&](std::optional<std::int64_t> time, Milliseconds lately) {
        return time && clock.unix_milliseconds() - *time < lately.count();
    };
    if (link.failure_streak >= 2 && within(link.last_task_error_ms, 30min))
        return fmt::format("[BROWSER] The last {} delegated browser tasks failed (latest: {}). Keep "
                           "delegate_to_browser instructions small and self-contained, or do short web steps "
                           "yourself; app_status shows the link's history.",
                           link.failure_streak, on_one_line(link.last_task_error.value_or("")));
    if (!link.connected && link.paired_via && within(link.last_disconnected_ms, 10min))
        return fmt::format(
            "[BROWSER] The browser extension disconnected {} and has not come back: delegate_to_browser will "
            "wait a few seconds for it, then fail. Do short web steps yourself (open_url + find_elements + "
            "read_app_content).",
            format_ago(link.last_disconnected_ms, clock));
    return {};
}

} // namespace zizo
