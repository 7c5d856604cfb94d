/*
 * Checks that time texts depend on neither language nor sign of the time, and that a sleep tells
 * whether it ran out or was stopped.
 */
#include "base/clock.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>

namespace zizo {
namespace {

using std::chrono::sys_days;
using std::chrono::year;

TEST(TimeTexts, AreTheSameInEveryLanguage) {
    std::setlocale(LC_ALL, "");
    ::setenv("TZ", "UTC-2", 1); // two hours east
    // 23:15 in UTC is 01:15 on the next day, here also the next month; of the 123456 microseconds
    // the text keeps 123 milliseconds.
    const auto time = sys_days(year(2026) / 1 / 31) + 23h + 15min + 123456us;
    EXPECT_EQ(local_time_text(time, "%A %Y-%m-%d %H:%M"), "Sunday 2026-02-01 01:15");
    EXPECT_EQ(utc_time_text(time), "2026-01-31T23:15:00.123Z");
    EXPECT_EQ(utc_time_text(sys_days(year(1969) / 12 / 31) + 1ms), "1969-12-31T00:00:00.001Z");
    ::unsetenv("TZ");
}

TEST(Sleeping, EndsWithTheTimeOrTheStop) {
    EXPECT_TRUE(system_clock().sleep(1ms));
    std::stop_source stop;
    stop.request_stop();
    // The stop came first, so even the longest possible wait returns false at once.
    EXPECT_FALSE(system_clock().sleep(Milliseconds::max(), stop.get_token()));
}

} // namespace
} // namespace zizo
