/*
 * Supplies the real clock behind the Clock interface and writes times as text. system_clock()
 * gives the one shared instance, whose sleep() can be cut short by a stop token. The two text
 * functions take a time point and so work with any clock's time.
 */
#include "base/clock.h"

#include <fmt/format.h>

#include <algorithm>
#include <condition_variable>
#include <locale.h>
#include <mutex>
#include <time.h>

namespace zizo {

namespace {

class SystemClock final : public Clock {
public:
    std::chrono::system_clock::time_point now() const override { return std::chrono::system_clock::now(); }
    std::chrono::steady_clock::time_point steady_now() const override {
        return std::chrono::steady_clock::now();
    }

    bool sleep(Milliseconds duration, std::stop_token stop) override {
        constexpr Milliseconds longest =
            std::chrono::years(1); // in nanoseconds a much longer one would overflow
        std::mutex mutex;
        std::condition_variable_any never_notified;
        std::unique_lock held(mutex);
        // Nobody notifies and the condition is never true, so the wait ends with the time or the
        // stop, not with a spurious wakeup.
        never_notified.wait_for(held, stop, std::min(duration, longest), [] { return false; });
        // A stop that comes just as the time runs out also gives false.
        return !stop.stop_requested();
    }
};

} // namespace

std::int64_t Clock::unix_milliseconds() const {
    return std::chrono::floor<Milliseconds>(now().time_since_epoch()).count();
}

Clock& system_clock() {
    static SystemClock clock;
    return clock;
}

std::string local_time_text(std::chrono::system_clock::time_point time, const char* format) {
    static const locale_t english = ::newlocale(LC_ALL_MASK, "C", nullptr);
    const time_t seconds = std::chrono::floor<std::chrono::seconds>(time.time_since_epoch()).count();
    tm parts{};
    ::tzset(); // the user may have travelled since the last call
    ::localtime_r(&seconds, &parts);
    char text[256];
    // strftime_l() returns 0 when the text does not fit into the buffer, which gives an empty
    // string.
    return {text, ::strftime_l(text, sizeof text, format, &parts, english)};
}

std::string utc_time_text(std::chrono::system_clock::time_point time) {
    // Rounded down, so that the rest is never negative: one millisecond before 1970 is day -1 and
    // 23:59:59.999.
    const auto day = std::chrono::floor<std::chrono::days>(time);
    const std::chrono::year_month_day date(day);
    const std::chrono::hh_mm_ss clock(std::chrono::floor<Milliseconds>(time - day));
    return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}.{:03}Z", int(date.year()), unsigned(date.month()),
                       unsigned(date.day()), clock.hours().count(), clock.minutes().count(),
                       clock.seconds().count(), clock.subseconds().count());
}

} // namespace zizo
