/*
 * Turns the numbers, error codes and date serials of spreadsheet cells into text and compares them
 * with tables of expected results and with random digits. Free functions show a bare number, an
 * error or a date, while CellStyles chooses between number and date by the format of a style.
 * Styles are addressed by the order in which they were added, from 0.
 */
#include "reader/sheets/cell_text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>

namespace zizo {
namespace {

TEST(ACell, ShowsItsNumberWithoutExponent) {
    // Fractions are rounded to ten places: 0.1 + 0.2 gives "0.3", and -1e-12 rounds to nothing but
    // keeps its sign as "-0". Large numbers get zeros after their shortest digits, not their exact
    // binary value: the double for 1e23 is 99999999999999991611392 and still shows as 1 with 23
    // zeros.
    for (const auto& [value, text] :
         std::vector<std::pair<double, std::string>>{{42.0, "42"},
                                                     {-7.0, "-7"},
                                                     {3.5, "3.5"},
                                                     {0.1 + 0.2, "0.3"},
                                                     {1.0 / 3, "0.3333333333"},
                                                     {-1e-12, "-0"},
                                                     {0.0001, "0.0001"},
                                                     {999'999'999'999'999.0, "999999999999999"},
                                                     {1e15, "1000000000000000"},
                                                     {4'111'111'111'111'111.0, "4111111111111111"},
                                                     {-1e15 - 0.5, "-1000000000000000.5"},
                                                     {1e23, "100000000000000000000000"},
                                                     {1e300, "1" + std::string(300, '0')},
                                                     {std::numeric_limits<double>::infinity(), "inf"},
                                                     {std::numeric_limits<double>::quiet_NaN(), "NaN"}})
        EXPECT_EQ(number_text(value), text);
}

TEST(ACell, SaysWhichErrorItHolds) {
    EXPECT_EQ(error_text(0x07), "#DIV/0!");
    EXPECT_EQ(error_text(0x2B), "#DATA!");
    EXPECT_EQ(error_text(0x0F), "#VALUE!");
}

TEST(ACell, KeepsItsDigitsOnlyWhereConvertingThemWouldToo) {
    // The fixed seed gives the same numbers in every run, so a failure can be repeated.
    std::mt19937 random(1);
    int kept = 0;
    for (int round = 0; round < 100'000; ++round) {
        std::string number(1 + random() % 18, '0');
        std::ranges::generate(number, [&] { return '0' + random() % 10; });
        // Of every eight rounds, two keep bare digits, one gets an "e" and five get a point. It
        // may land at either end, so ".5" and "5." come up too.
        if (round % 4 != 0) number.insert(random() % (number.size() + 1), 1, round % 8 == 1 ? 'e' : '.');
        // Refusing is no failure, as such a number is just converted. Only accepting one that
        // conversion would change is wrong.
        if (!is_shown_as_written(number)) continue;
        ++kept;
        ASSERT_EQ(number_text(std::stod(number)), number);
    }
    // Without this the test would also pass if every number were refused and nothing compared.
    EXPECT_GT(kept, 0);
}

TEST(ACell, ShowsItsDate) {
    // Whole days give the date and the fraction the time. 45000.999999 lies 0.0864 seconds before
    // midnight and stays at 23:59 of its day. 60 shares a date with 59, since 1900 had no 29
    // February. 0.34722222222 days are 29999.9999998 seconds, rounded to 30000, which is 08:20:00.
    // A duration counts hours past 24: 152.5 / 24 days show as 152:30:00.
    for (const auto& [serial, text] : std::vector<std::pair<DateSerial, std::string>>{
             {{45000}, "2023-03-15"},
             {{45000.5}, "2023-03-15 12:00"},
             {{45000.999999}, "2023-03-15 23:59"},
             {{61}, "1900-03-01"},
             {{60}, "1900-02-28"},
             {{59}, "1900-02-28"},
             {{0.3125}, "07:30:00"},
             {{.days = 0.3125, .since_1904 = true}, "07:30:00"},
             {{0.34722222222}, "08:20:00"}, // rounded by the program that wrote it
             {{0}, "1899-12-31"},
             {{-0.25}, "18:00:00"},
             {{.days = 0, .since_1904 = true}, "1904-01-01"},
             {{.days = 152.5 / 24, .is_duration = true}, "152:30:00"},
             {{.days = -0.0625, .is_duration = true}, "-01:30:00"},
             {{.days = -5e-324, .is_duration = true}, "00:00:00"},
             {{1e300}, "1" + std::string(300, '0')},
             {{std::numeric_limits<double>::quiet_NaN()}, "NaN"}})
        EXPECT_EQ(date_text(serial), text);
}

TEST(ACell, ShowsMidnightWhereItsFormatShowsHours) {
    for (const auto& [pattern, text] : std::vector<std::pair<std::string, std::string>>{
             {"hh:mm", "00:00:00"}, {"yyyy-mm-dd hh:mm", "00:00:00"}, {"yyyy-mm-dd", "1904-01-01"}}) {
        CellStyles styles;
        styles.set_since_1904(true);
        // The style names format 200 before its pattern is added, so adding a style must not
        // depend on the pattern being known.
        styles.add_style(200);
        styles.add_style(20); // "h:mm"
        styles.add_format(200, pattern);
        // A serial of 0 may mean the first day or midnight. Hours in the pattern decide for
        // midnight, even next to a date; without them the day is shown.
        EXPECT_EQ(styles.text_of(0, 0), text) << pattern;
        EXPECT_EQ(styles.text_of(0, 1), "00:00:00");
    }
}

TEST(ACell, IsADateWhenItsFormatSaysSo) {
    // Letters of a date count only where they are part of the format: not in the colour [Red], in
    // quotes, in a section after the first or in the exponent E+00. [h] asks for a duration, so 2
    // days become 48:00:00. A whole day of 2 under a clock format still shows its date, unlike the
    // 0 above.
    for (const auto& [pattern, text] :
         std::vector<std::pair<std::string, std::string>>{{"yyyy\\-mm\\-dd", "1900-01-02"},
                                                          {"[$-409]h:mm AM/PM;@", "1900-01-02"},
                                                          {"[h]:mm:ss", "48:00:00"},
                                                          {"[Red]0.00", "2"},
                                                          {"0 \"days\"", "2"},
                                                          {"0;yyyy", "2"},
                                                          {"[$-411]e", "1900-01-02"},
                                                          {"[$-411]ggge\"年\"", "1900-01-02"},
                                                          {"0.0E+00", "2"},
                                                          {"General\\ e", "2"},
                                                          {"General", "2"}}) {
        CellStyles styles;
        styles.add_style(14);
        styles.add_style(200);
        styles.add_format(200, pattern);
        EXPECT_EQ(styles.text_of(2, 1), text) << pattern;
        // Format 14 has no pattern here and is known as a date by its number alone.
        EXPECT_EQ(styles.text_of(2, 0), "1900-01-02");
        EXPECT_EQ(styles.text_of(2, 7), "2"); // there is no such style
    }
}

} // namespace
} // namespace zizo
