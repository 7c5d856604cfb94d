/*
 * Checks how one thread waits for a single answer from another, and how two stop tokens are joined
 * into one. A wait ends with the answer or with the reason for its absence, and send tells whether
 * the answer was still wanted.
 */
#include "base/waiting.h"

#include <gtest/gtest.h>

#include <thread>

namespace zizo {
namespace {

using Answer = OneAnswer<std::string>;

TEST(OneAnswer, ComesFromAnotherThread) {
    Answer answer;
    // The first answer counts and a second one is refused.
    const std::jthread sender([to = answer.sender()] {
        EXPECT_TRUE(to.send("yes"));
        EXPECT_FALSE(to.send("no"));
    });
    EXPECT_EQ(answer.wait(1h), "yes");
}

TEST(OneAnswer, TellsWhyItIsMissing) {
    Answer dropped;
    {
        // The sender ends with this block without having sent anything.
        const auto sender = dropped.sender();
    }
    EXPECT_EQ(dropped.wait(1h).error(), Answer::Missing::dropped);

    Answer late;
    // Kept alive on purpose, or the reason would be dropped instead of timed_out.
    const auto late_sender = late.sender();
    EXPECT_EQ(late.wait(1ms).error(), Answer::Missing::timed_out);
    EXPECT_FALSE(late_sender.send("too late"));

    std::stop_source stop;
    Answer stopped;
    const auto stopped_sender = stopped.sender();
    const std::jthread stopper([&] { stop.request_stop(); });
    EXPECT_EQ(stopped.wait(1h, stop.get_token()).error(), Answer::Missing::stopped);
}

TEST(OneAnswer, IsRefusedWhenNobodyWaitsAnyMore) {
    // The optional lets the waiting side end first, and its sender must still be usable
    // afterwards.
    std::optional<Answer> answer(std::in_place);
    const auto sender = answer->sender();
    answer.reset();
    EXPECT_FALSE(sender.send("yes"));
}

TEST(AnyStop, StopsWithEitherOfItsSources) {
    for (const bool first : {true, false}) {
        std::stop_source one, other;
        const AnyStop any(one.get_token(), other.get_token());
        EXPECT_FALSE(any.token().stop_requested());
        (first ? one : other).request_stop();
        EXPECT_TRUE(any.token().stop_requested());
    }
}

} // namespace
} // namespace zizo
