/*
 * Checks the record of the backend connection that is kept in a folder: which events are written
 * at once, which wait, and what a later success clears. Ages in words are checked at their limits.
 */
#include "agent/state/connection_health.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

TEST(TheLinkToTheBackend, IsRememberedWithItsLastTrouble) {
    const std::string url = "https://backend.test";
    TestFolder folder;
    TestClock clock;
    ConnectionHealth health(folder.path(), clock);
    // Reads the folder with a new object, so it sees what was written and not what `health` holds
    // in memory.
    const auto saved = [&] { return ConnectionHealth(folder.path(), clock).state(); };

    health.record_success(url, 120ms, "v7");
    clock.advance(19'999ms);
    health.record_success(url, 130ms, std::nullopt);
    EXPECT_EQ(saved().ok_total, 1u); // not written for every step
    clock.advance(1ms);
    health.record_success(url, 140ms, std::nullopt);
    EXPECT_EQ(saved().ok_total, 3u);
    EXPECT_EQ(saved().prompt_version, "v7");

    // A failure is written without waiting 20 seconds, and so is the success that ends it. The
    // health check in between leaves the count of failures alone.
    health.record_failure(url, std::string(241, 'x'));
    health.record_health_ok(url, 5ms);
    EXPECT_EQ(saved().consecutive_failures, 1u);
    EXPECT_EQ(saved().last_error, std::string(239, 'x') + "…");
    health.record_success(url, 150ms, std::nullopt);
    EXPECT_EQ(saved().consecutive_failures, 0u);
    EXPECT_EQ(saved().fail_total, 1u);
    EXPECT_TRUE(saved().last_error);
}

TEST(TheAgeOfATime, IsToldInWords) {
    TestClock clock;
    // Units change at 90 seconds, 90 minutes and 48 hours, and parts are dropped; a time in the
    // future counts as 0s.
    const std::pair<std::int64_t, std::string> ages[] = {
        {-5000, "0s ago"},          {89'999, "89s ago"},    {90'000, "1 min ago"},
        {5'399'999, "89 min ago"},  {5'400'000, "1 h ago"}, {172'799'999, "47 h ago"},
        {172'800'000, "2 days ago"}};
    for (const auto& [age, text] : ages)
        EXPECT_EQ(format_ago(clock.unix_milliseconds() - age, clock), text);
    EXPECT_EQ(format_ago(std::nullopt, clock), "never");
}

} // namespace
} // namespace zizo
