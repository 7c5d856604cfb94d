/*
 * Checks that Workers runs its jobs side by side and that a WorkQueue runs its own one after
 * another. Latches and semaphores set the decisive moments, so a job that cannot start makes its
 * test hang.
 */
#include "base/workers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <latch>
#include <semaphore>
#include <stdexcept>
#include <vector>

namespace zizo {
namespace {

TEST(Workers, RunAllJobsAtOnce) {
    constexpr int count = 50;
    // 50 jobs and the test's own thread make 51: none gets past the latch until all are there, so
    // fewer than 50 threads would hang.
    std::latch all_there(count + 1);
    Workers workers;
    for (int job = 0; job < count; ++job)
        EXPECT_TRUE(workers.run([&](std::stop_token) { all_there.arrive_and_wait(); }));
    all_there.arrive_and_wait();
    EXPECT_TRUE(workers.finish(1h));
}

TEST(Workers, OutliveAJobThatFails) {
    std::latch done(1);
    Workers workers;
    workers.run([](std::stop_token) { throw std::runtime_error("a job that fails"); });
    workers.run([&](std::stop_token) { done.count_down(); });
    done.wait();
}

TEST(Workers, AskEveryJobToStopAtTheEnd) {
    std::binary_semaphore go_on(0);
    Workers workers;
    workers.run([](std::stop_token stop) { system_clock().sleep(1h, stop); });
    workers.run([&](std::stop_token) { go_on.acquire(); });
    // The sleeper wakes when asked to stop, but the second job ignores its token, so 10ms run out.
    // New jobs are refused from then on.
    EXPECT_FALSE(workers.finish(10ms));
    EXPECT_FALSE(workers.run([](std::stop_token) {}));
    go_on.release();
    EXPECT_TRUE(workers.finish(1h));
}

TEST(AWorkQueue, KeepsTheOrderAndRunsEverythingBeforeItGoes) {
    std::vector<int> order;
    Workers workers;
    {
        WorkQueue queue(workers);
        // Holds the queue for up to an hour, so the 100 jobs pile up behind it; leaving the block
        // has to wake it and still run them.
        queue.add([](std::stop_token stop) { system_clock().sleep(1h, stop); });
        for (int job = 0; job < 100; ++job)
            queue.add([&order, job](std::stop_token) { order.push_back(job); });
    }
    ASSERT_EQ(order.size(), 100u);
    EXPECT_TRUE(std::ranges::is_sorted(order));

    workers.finish(1h);
    WorkQueue late(workers);
    EXPECT_FALSE(late.add([](std::stop_token) {}));
}

} // namespace
} // namespace zizo
