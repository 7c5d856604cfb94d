/*
 * Checks that what a reader sees as one character counts as one: a letter with its accent, a
 * joined family, a thumb with a skin tone, or a flag made of two code points.
 */
#include "base/graphemes.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <utility>

namespace zizo {
namespace {

TEST(Graphemes, AreCountedAsAnArrowPassesThem) {
    for (const auto& [text, count] : std::initializer_list<std::pair<std::string_view, std::size_t>>{
             {"", 0}, {"größer", 6}, {"e\u0301", 1}, {"👩‍👧", 1}, {"👍🏽🇩🇪🇫🇷!", 4}, {"a\n\nb", 4}})
        EXPECT_EQ(count_graphemes(text), count) << text;
}

} // namespace
} // namespace zizo
