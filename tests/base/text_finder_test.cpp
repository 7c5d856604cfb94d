/*
 * Compares TextFinder with the plain way of lowering both texts and searching, over many random
 * pairs. The plain way defines the right answer, so the two have to agree on odd letters too.
 */
#include "base/text.h"
#include "base/text_finder.h"

#include <gtest/gtest.h>

#include <random>

namespace zizo {
namespace {

TEST(TextFinder, FindsWhatLowerCaseTextHolds) {
    // Few characters, so that near misses, repetitions and finds at the very end are common.
    const std::u32string alphabet = U"aAbBiIkK-_ {[@`üÜßİıK😀";
    std::mt19937 random(7);
    const auto text_of = [&](std::size_t length) {
        std::u32string text;
        // Three of four characters come from the first twelve, which are ASCII, and the others
        // from the whole alphabet.
        while (text.size() < length)
            text += alphabet[random() % (random() % 4 ? 12 : alphabet.size())];
        return from_characters(text);
    };
    int found = 0;
    for (int round = 0; round < 20'000; ++round) {
        const std::string wanted = text_of(1 + random() % 5), text = text_of(random() % 70);
        const bool holds = lower_case(text).find(lower_case(wanted)) != std::string::npos;
        ASSERT_EQ(TextFinder(wanted).found_in(text), holds) << wanted << " in " << text;
        found += holds;
    }
    // Without enough finds the comparison would say little about hits.
    EXPECT_GT(found, 1000);
}

} // namespace
} // namespace zizo
