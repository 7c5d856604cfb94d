#pragma once

#include <chrono>
#include <cstdint>
#include <stop_token>
#include <string>

namespace zizo {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::milliseconds;

// Time as the program sees it. Whoever waits or compares times takes one, so that a test need not wait for
// minutes: its TestClock (tests/support/test_clock.h) stands still until it is moved.
class Clock {
public:
    virtual ~Clock() = default;

    virtual std::chrono::system_clock::time_point now() const = 0;
    virtual std::chrono::steady_clock::time_point steady_now() const = 0;
    // False when the stop came first.
    virtual bool sleep(Milliseconds duration, std::stop_token stop = {}) = 0;

    std::int64_t unix_milliseconds() const;
};

Clock& system_clock();

// Always English, in the user's time zone: local_time_text(clock.now(), "%A %Y-%m-%d %H:%M").
std::string local_time_text(std::chrono::system_clock::time_point time, const char* format);
std::string utc_time_text(std::chrono::system_clock::time_point time); // 2026-01-31T08:15:00.123Z

} // namespace zizo
