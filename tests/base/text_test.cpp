/*
 * Pins the basic text functions: counting, cutting, trimming, changing case, splitting and
 * converting between UTF-8, UTF-16 and single characters. Text may hold any bytes, and what is no
 * valid UTF-8 still has a defined count and cut. A character here is one code point, so a joined
 * emoji or a letter with a separate accent counts as several. One test compares the functions with
 * each other on random bytes, and the rest use fixed examples.
 */
#include "base/text.h"

#include <gtest/gtest.h>
#include <unicode/locid.h>

#include <algorithm>
#include <random>

namespace zizo {
namespace {

using namespace std::string_view_literals;

const std::string family = "👩‍👧"; // three characters, one of them a joiner
const std::string accent = "e\u0301";     // two characters that look like one

TEST(Text, CountsCharactersAndUtf16Units) {
    // An emoji is one character but two UTF-16 units, which makes the family 3 and 5. A sequence
    // that breaks off counts once, however many bytes it has, while each byte of the forbidden
    // pair C0 80 counts by itself.
    const struct {
        std::string_view text;
        std::size_t characters, units;
    } cases[] = {{"", 0, 0},
                 {"abc", 3, 3},
                 {"größer als zehn", 15, 15},
                 {family, 3, 5},
                 {accent, 2, 2},
                 {"a\xFF"
                  "b",
                  3, 3},
                 {"\xF0\x9F\x98", 1, 1},
                 {"\xE2\x82"
                  "a",
                  2, 2},
                 {"\xC0\x80", 2, 2}};
    for (const auto& [text, characters, units] : cases) {
        EXPECT_EQ(count_characters(text), characters) << text;
        EXPECT_EQ(count_utf16_units(text), units) << text;
    }
}

TEST(Text, IsCutBetweenCharacters) {
    EXPECT_EQ(first_characters("größer", 3), "grö");
    EXPECT_EQ(last_characters("größer", 4), "ößer");
    EXPECT_EQ(first_characters("twelve bytes and more", 12), "twelve bytes");
    EXPECT_EQ(last_characters("twelve bytes and more", 12), "tes and more");
    EXPECT_EQ(first_characters("ab", 9), "ab");
    // "€" takes three bytes, so "a€" needs four. With a limit of three the cut moves back to the
    // character's start rather than splitting it.
    EXPECT_EQ(first_bytes("a€b", 3), "a");
    EXPECT_EQ(first_bytes("a€b", 4), "a€");
    EXPECT_EQ(last_bytes("a€b", 3), "b");
    EXPECT_EQ(last_bytes("a€b", 4), "€b");
    // The emoji needs two units and just one is left after "a", so it is dropped whole.
    EXPECT_EQ(first_utf16_units("a😀b", 2), "a");
    EXPECT_EQ(first_utf16_units("a😀b", 3), "a😀");
}

TEST(Text, EndsInAnEllipsisWhenCut) {
    // The ellipsis counts towards the limit here, which leaves three letters, but comes on top of
    // it in the _n form. Text of exactly the limit stays whole, and "äöüß" shows that the limit is
    // in characters, not bytes.
    EXPECT_EQ(truncate_ellipsis("abcdef", 4), "abc…");
    EXPECT_EQ(truncate_ellipsis_n("abcdef", 4), "abcd…");
    for (const std::string_view text : {"äöüß"sv, "abcd"sv, ""sv}) {
        EXPECT_EQ(truncate_ellipsis(text, 4), text);
        EXPECT_EQ(truncate_ellipsis_n(text, 4), text);
    }
}

// Whatever the bytes are, cuts fit together and counting from either end agrees with the text made valid.
TEST(Text, OfAnyBytesIsCutWithoutLoss) {
    // The fixed seed gives the same texts in each run. Broken pieces may join into a valid
    // character, as E2 82 followed by 80 does, so counts cannot simply be added up piece by piece.
    std::mt19937 random(7);
    const std::string_view pieces[] = {
        "a",    "longer ascii text", "ä",        "€",    "😀",           "\xFF",
        "\x80", "\xE2\x82",          "\xF0\x9F", "\xC3", "\xED\xA0\x80", " "};
    for (int round = 0; round < 3000; ++round) {
        std::string text;
        for (int i = 0; i < 6; ++i)
            text += pieces[random() % std::size(pieces)];
        const std::string valid = to_valid_utf8(text);
        // The cut runs from 0 to count inclusive, so empty and whole parts are tried too.
        const std::size_t count = count_characters(text), cut = random() % (count + 1);
        ASSERT_TRUE(is_valid_utf8(valid));
        ASSERT_EQ(count, to_characters(valid).size());
        ASSERT_EQ(from_characters(to_characters(text)), valid);
        ASSERT_EQ(from_utf16(to_utf16(text)), valid);
        ASSERT_EQ(to_utf16(text).size(), count_utf16_units(text));
        // Cutting must hand back the original bytes, broken ones included, and not a repaired
        // text.
        ASSERT_EQ(std::string(first_characters(text, cut)).append(last_characters(text, count - cut)), text);
        ASSERT_EQ(count_characters(first_characters(text, cut)), cut);
        const std::size_t bytes = random() % (valid.size() + 1);
        ASSERT_TRUE(is_valid_utf8(first_bytes(valid, bytes)) && first_bytes(valid, bytes).size() <= bytes);
        ASSERT_TRUE(is_valid_utf8(last_bytes(valid, bytes)) && last_bytes(valid, bytes).size() <= bytes);
    }
}

TEST(Text, IsTrimmedAndSplitAtUnicodeWhiteSpace) {
    EXPECT_EQ(trim("\u00A0\u3000 \t\r\na b\u2003\v"), "a b");
    EXPECT_EQ(trim_start(" a "), "a ");
    EXPECT_EQ(trim_end(" a "), " a");
    EXPECT_EQ(trim("\u200Ba"), "\u200Ba"); // has no width, but is no white space
    EXPECT_TRUE(is_blank("\u0085\u2028"));
    EXPECT_EQ(split_words("  ein\u3000zwei  drei"), (std::vector{"ein"sv, "zwei"sv, "drei"sv}));
    EXPECT_TRUE(split_words(" ").empty());
}

TEST(Text, ChangesCaseTheSameForEveryUser) {
    // The default locale belongs to the whole process, so it is kept here and put back below;
    // otherwise later tests would run under Turkish rules. Those rules would turn "I" into a
    // dotless "ı" and spoil words such as "TITLE".
    const icu::Locale before;
    UErrorCode error = U_ZERO_ERROR;
    icu::Locale::setDefault("tr_TR", error);
    EXPECT_EQ(lower_case("TITLE INFO"), "title info");
    EXPECT_EQ(lower_case("İI"), "i\u0307i");
    EXPECT_EQ(upper_case("iı"), "II");
    icu::Locale::setDefault(before, error);
    EXPECT_EQ(lower_case("ΟΔΟΣ ΣΑΣ"), "οδος σας"); // a sigma at the end of a word has a form of its own
    EXPECT_EQ(lower_case("ÄÖÜ ẞ"), "äöü ß");
    EXPECT_EQ(upper_case("straße"), "STRASSE");
    // A byte that is no valid UTF-8 passes through unchanged instead of being replaced.
    EXPECT_EQ(lower_case("Ä\xFF"), "ä\xFF");
    // "@" and "[" are the neighbours of A to Z, where a range that is off by one would show.
    EXPECT_EQ(lower_case_ascii("ÄB@[Z"), "Äb@[z");
    EXPECT_TRUE(equal_ignoring_ascii_case("Content-TYPE", "content-type"));
    // These two differ in the same single bit as a capital and its small letter, so ignoring that
    // bit alone would wrongly make them equal.
    EXPECT_FALSE(equal_ignoring_ascii_case("a@", "a`"));
}

TEST(Text, KnowsLettersAndDigitsOfAllScripts) {
    EXPECT_TRUE(std::ranges::all_of(U"aÄжم中"sv, is_letter));
    // Numbers of other kinds count as well, such as "½" and the Roman "Ⅷ".
    EXPECT_TRUE(std::ranges::all_of(U"aÄжم中7٣½Ⅷ"sv, is_letter_or_digit));
    EXPECT_TRUE(std::ranges::none_of(U"-_ 😀€"sv, is_letter_or_digit));
    EXPECT_TRUE(is_control(0x7F) && is_control(0x85) && !is_control(0x200B));
}

TEST(Text, IsSplitAndJoined) {
    // Empty pieces are kept, also after the last comma, and an empty text gives one empty piece.
    EXPECT_EQ(split("a,,b,", ","), (std::vector{"a"sv, ""sv, "b"sv, ""sv}));
    EXPECT_EQ(split("", ","), std::vector{""sv});
    // Lines differ from split: the final line break opens no further line, an empty text has no
    // lines, and a "\r" without "\n" after it stays in the line.
    EXPECT_EQ(split_lines("a\r\n\nb\rc\n"), (std::vector{"a"sv, ""sv, "b\rc"sv}));
    EXPECT_TRUE(split_lines("").empty());
    EXPECT_EQ(join(std::vector<std::string>{"", "a", ""}, ", "), ", a, ");
    // The search goes from left to right and goes on after each find, so the third "a" is left
    // over. An empty search text changes nothing.
    EXPECT_EQ(replace_all("aaa", "aa", "b"), "ba");
    EXPECT_EQ(replace_all("a", "", "b"), "a");
}

TEST(Text, ReplacesWhatCannotBeEncoded) {
    // Each half of a surrogate pair stands alone here and is replaced by itself. The literal is
    // split because "b" would be read as a hex digit.
    EXPECT_EQ(from_utf16(u"a\xD83D"
                         u"b\xDE00"),
              "a\uFFFDb\uFFFD");
    // D800 is a surrogate and 110000 lies beyond the last code point, so neither can be written as
    // UTF-8.
    EXPECT_EQ(from_characters(std::u32string{U'a', 0xD800, 0x110000}), "a\uFFFD\uFFFD");
}

} // namespace
} // namespace zizo
