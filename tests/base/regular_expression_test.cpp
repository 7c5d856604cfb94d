/*
 * Checks regular expressions over UTF-8 text: places are told in bytes, while matching goes by
 * whole characters. A wrong pattern comes back from parse as an error with a sentence, and a
 * search that would take far too long ends without a match.
 */
#include "base/regular_expression.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

TEST(RegularExpressions, TellPlacesInBytes) {
    const std::string text = "😀 größer=10, klein=x";
    const auto matches = RegularExpression(R"((\w+)=(\d+)?)").find_all(text);
    ASSERT_EQ(matches.size(), 2U);
    // The emoji and the space take 5 bytes and "größer=10" takes 11, so this match spans 5 to 16.
    EXPECT_EQ(text.substr(matches[0].begin, matches[0].end - matches[0].begin), "größer=10");
    EXPECT_EQ(matches[0].groups[1], "größer");
    EXPECT_EQ(matches[1].groups[1], "klein");
    EXPECT_EQ(matches[1].groups[2], std::nullopt);
    EXPECT_EQ(RegularExpression("=").find(text, matches[0].end)->begin, text.rfind('='));
    EXPECT_FALSE(RegularExpression("=").find(text, text.size()));
}

TEST(RegularExpressions, MatchAllOrPart) {
    EXPECT_TRUE(RegularExpression("a+").found_in("baa"));
    EXPECT_FALSE(RegularExpression("a+").matches_all("baa"));
    // The first alternative covers just "ä", so the second has to be tried before the answer is
    // no.
    EXPECT_TRUE(RegularExpression("ä|äb").matches_all("äb"));
    EXPECT_TRUE(RegularExpression("GRÖSSE", RegularExpression::Case::ignored).found_in("die grösse"));
    EXPECT_FALSE(RegularExpression("GRÖSSE").found_in("die grösse"));
    EXPECT_TRUE(RegularExpression("").matches_all(""));
}

TEST(RegularExpressions, ReplaceWithGroups) {
    // "$$" gives one dollar sign, and "$9" stays as written because there is no such group.
    EXPECT_EQ(RegularExpression("(ä)(x)?").replace_all("äb äx", "<$1$2$$$9>"), "<ä$$9>b <äx$$9>");
    // Empty matches lie between characters and at the end, but not among the four bytes of the
    // emoji.
    EXPECT_EQ(RegularExpression("x*").replace_all("a😀", "-"), "-a-😀-");
}

TEST(RegularExpressions, RefuseAWrongPatternWithASentence) {
    const auto pattern = RegularExpression::parse("a(b");
    ASSERT_FALSE(pattern);
    EXPECT_NE(pattern.error().sentence, "");
    EXPECT_TRUE(RegularExpression::parse("a(b)"));
}

TEST(RegularExpressions, GiveUpOnAHostileText) {
    // The nested repetition can divide 60 letters in a vast number of ways before it fails.
    EXPECT_FALSE(RegularExpression("(a+)+$").found_in(std::string(60, 'a') + "b"));
    // Many honest matches are no hostile text, however long it is.
    std::string text;
    for (int i = 0; i < 60000; ++i)
        text += "a line with someone@example.com in it\n";
    EXPECT_EQ(RegularExpression(R"([\w.]+@[\w.]+\.com)").find_all(text).size(), 60000U);
}

} // namespace
} // namespace zizo
