#include "platform/single_instance.h"
#include "support/eventually.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <atomic>
#include <signal.h>
#include <unistd.h>

namespace zizo {
namespace {

TEST(ASecondStart, IsToldToTheFirstAndEnds) {
    TestFolder folder;
    auto first = SingleInstance::claim(folder.path());
    ASSERT_TRUE(first && *first);
    std::atomic<int> told = 0;
    (*first)->on_second_start([&] { ++told; });
    const auto second = SingleInstance::claim(folder.path());
    ASSERT_TRUE(second);
    EXPECT_FALSE(*second);
    EXPECT_EQ(told, 1);

    first->reset();
    const auto third = SingleInstance::claim(folder.path());
    EXPECT_TRUE(third && *third);
}

TEST(AStartAfterACrash, FindsNothingInItsWay) {
    TestFolder folder;
    const pid_t crashing = fork();
    if (crashing == 0) {
        const auto claimed = SingleInstance::claim(folder.path());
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
