/*
 * Gives tests time that moves only when the test or a sleep moves it. Both clocks count the
 * milliseconds passed since a fixed start and derive the system time and the steady time from that
 * one count, so the two stay in step. The first blocks its sleepers until another thread advances
 * it; with the second a sleep itself advances the count.
 */
#pragma once

#include "base/clock.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <set>

namespace zizo {

// Stands still until a test moves it; sleepers wake when their time has come.
class TestClock final : public Clock {
public:
    explicit TestClock(
        std::chrono::system_clock::time_point start = std::chrono::sys_days(std::chrono::year(2026) / 1 / 31))
        : start_(start) {}

    std::chrono::system_clock::time_point now() const override { return start_ + passed(); }
    std::chrono::steady_clock::time_point steady_now() const override {
        return std::chrono::steady_clock::time_point(1h) + passed();
    }

    bool sleep(Milliseconds duration, std::stop_token stop = {}) override {
        std::unique_lock held(lock_);
        // Two sleepers may have the same wake time, hence a multiset. Its iterators stay valid
        // while others come and go, so each sleeper erases just its own entry.
        const auto wake_time = wake_times_.insert(passed_ + duration);
        // A request to stop ends the wait as well; a plain condition_variable has no wait that
        // takes a stop token.
        moved_.wait(held, stop, [&] { return passed_ >= *wake_time; });
        wake_times_.erase(wake_time);
        return !stop.stop_requested();
    }

    void advance(Milliseconds duration) {
        const std::lock_guard held(lock_);
        passed_ += duration;
        moved_.notify_all();
    }

    // Those whose time has not come yet: eventually([&] { return clock.sleepers() == 1; }) before it is
    // moved.
    std::size_t sleepers() const {
        const std::lock_guard held(lock_);
        // A sleeper that is due but hasn't run yet still has its entry. With 500 passed and
        // entries at 500 and 800, upper_bound skips the first and the count is 1.
        return std::distance(wake_times_.upper_bound(passed_), wake_times_.end());
    }

private:
    Milliseconds passed() const {
        const std::lock_guard held(lock_);
        return passed_;
    }

    std::chrono::system_clock::time_point start_;
    mutable std::mutex lock_;
    std::condition_variable_any moved_;
    Milliseconds passed_{0};
    std::multiset<Milliseconds> wake_times_;
};

// Whoever sleeps wakes at once, and the time has passed.
class HurriedClock final : public Clock {
public:
    std::chrono::system_clock::time_point now() const override {
        return std::chrono::sys_days(std::chrono::year(2026) / 1 / 31) + passed_.load();
    }
    std::chrono::steady_clock::time_point steady_now() const override {
        return std::chrono::steady_clock::time_point(1h) + passed_.load();
    }
    bool sleep(Milliseconds duration, std::stop_token stop = {}) override {
        advance(duration);
        return !stop.stop_requested();
    }
    void advance(Milliseconds duration) { passed_ = passed_.load() + duration; }

private:
    std::atomic<Milliseconds> passed_{Milliseconds(0)};
};

} // namespace zizo
