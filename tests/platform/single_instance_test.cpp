/*
 * Claims one folder again and again, in this process and in a forked child, to check who becomes
 * the running instance. The tests tell apart a claim that failed, one that succeeded but holds
 * null because another instance runs, and one that holds the instance. The place becomes free when
 * its holder resets it or dies.
 */
#include "platform/single_instance.h"
#include "support/eventually.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <atomic>
#include <signal.h>
#include <thread>
#include <unistd.h>

namespace zizo {
namespace {

TEST(ALaterStart, IsToldToTheFirstAndEnds) {
    TestFolder folder;
    auto first = SingleInstance::claim(folder.path());
    ASSERT_TRUE(first && *first);
    std::atomic<int> told = 0;
    (*first)->on_second_start([&] { ++told; });
    for (int later = 1; later <= 3; ++later) {
        const auto start = SingleInstance::claim(folder.path());
        ASSERT_TRUE(start);
        EXPECT_FALSE(*start);
        // The count is compared without waiting, so the callback has to have run by the time claim
        // returns.
        EXPECT_EQ(told, later);
    }

    first->reset();
    const auto next = SingleInstance::claim(folder.path());
    EXPECT_TRUE(next && *next);
}

TEST(AStartWhileTheProgramEnds, TakesItsPlace) {
    TestFolder folder;
    auto first = SingleInstance::claim(folder.path());
    ASSERT_TRUE(first && *first);
    (*first)->on_second_start([] { ADD_FAILURE() << "It cannot show its window any more"; });
    (*first)->step_down();
    std::jthread next([&] {
        const auto start = SingleInstance::claim(folder.path());
        EXPECT_TRUE(start && *start);
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(20)); // either order has to end well
    first->reset();
}

TEST(AStartAfterACrash, FindsNothingInItsWay) {
    TestFolder folder;
    const pid_t crashing = fork();
    if (crashing == 0) {
        const auto claimed = SingleInstance::claim(folder.path());
        // SIGKILL leaves no chance to clean up, so the socket stays behind; SIGTERM would tell the
        // parent that the claim had failed.
        raise(claimed && *claimed ? SIGKILL : SIGTERM);
    }
    int status = 0;
    waitpid(crashing, &status, 0);
    ASSERT_EQ(WTERMSIG(status), SIGKILL);
    ASSERT_TRUE(std::filesystem::exists(folder / "vedid-av.socket"));
    const auto next = SingleInstance::claim(folder.path());
    EXPECT_TRUE(next && *next);
}

} // namespace
} // namespace zizo
