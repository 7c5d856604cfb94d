/*
 * Turns the numbers, dates, truth values and error codes of spreadsheet cells into text. A cell's
 * number and style go to CellStyles::text_of, which follows the style to its format, finds the
 * kind of value and hands it to number_text or date_text. Both fall back on shortest_text for what
 * they cannot show otherwise, such as NaN or a date beyond the year 9999. The kinds are worked out
 * when first asked for and then kept, so styles and their formats have to be added before that.
 */
#include "reader/sheets/cell_text.h"

#include "base/text.h"
#include "reader/office/numbers.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>

namespace zizo {

namespace {

constexpr double no_places_left = 1e15; // rounding would change whole digits from there on

// The fewest digits that read back as the same number, never with an exponent.
std::string shortest_text(double value) {
    // NaN and the infinities have no exponent, which the code for large numbers looks for.
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
    char buffer[400]; // for the zeros of the smallest
    if (std::abs(value) < no_places_left)
        return std::string(buffer,
                           std::to_chars(buffer, std::end(buffer), value, std::chars_format::fixed).ptr);

    // For a larger one that would be all digits of its binary value: 1e23 as 99999999999999991611392.
    const std::string_view written(
        buffer, std::to_chars(buffer, std::end(buffer), std::abs(value), std::chars_format::scientific).ptr);
    // What gets here is at least 1e15, so the exponent has a plus.
    const std::size_t e = written.find("e+");
    std::string digits(written.substr(0, e));
    std::erase(digits, '.');
    const std::size_t whole_digits = *attr_u32(written.substr(e + 1)) + 1;
    if (digits.size() > whole_digits)
        digits.insert(whole_digits, 1, '.');
    else
        digits.resize(whole_digits, '0');
    return fmt::format("{}{}", value < 0 ? "-" : "", digits);
}

// "2023-04-09". By hand: with a formatter this alone is a tenth of the time that a sheet of dates takes.
std::string day_text(std::chrono::year_month_day date) {
    // The digits are written from right to left over the zeros, which stay as padding. There is
    // room for the years 0 to 9999 only; date_text checks that before it calls.
    std::string text = "0000-00-00";
    const auto write_before = [&](std::size_t end, unsigned number) {
        for (; number > 0; number /= 10)
            text[--end] = static_cast<char>('0' + number % 10);
    };
    write_before(4, static_cast<int>(date.year()));
    write_before(7, static_cast<unsigned>(date.month()));
    write_before(10, static_cast<unsigned>(date.day()));
    return text;
}

// "07:30:00", and "152:30:00" for what goes on beyond a day.
std::string clock_text(double days) {
    // Rounding comes before the split, so that 59.6 seconds carry over into the minutes. 0.3125
    // days are 27000 seconds, "07:30:00".
    const auto seconds = std::llround(std::abs(days) * 86'400);
    return fmt::format("{}{:02}:{:02}:{:02}", days < 0 && seconds > 0 ? "-" : "", seconds / 3600,
                       seconds / 60 % 60, seconds % 60);
}

// kind_of_pattern has to ask this first, or the "e" in "General" would pass for a year.
bool begins_with_general(std::string_view pattern) {
    constexpr std::string_view general = "general";
    return equal_ignoring_ascii_case(pattern.substr(0, general.size()), general);
}

// "e", as in "[$-411]e", but not the exponent of "0.0E+00".
bool is_year_of_an_emperor(std::string_view pattern) {
    return (pattern[0] == 'e' || pattern[0] == 'E') &&
           (pattern.size() == 1 || (pattern[1] != '+' && pattern[1] != '-'));
}

} // namespace

std::string number_text(double value) {
    constexpr double places = 1e10;
    // Written as a negation so that NaN, which fails every comparison, goes this way, too.
    if (!(std::abs(value) < no_places_left)) return shortest_text(value);
    if (value == std::trunc(value)) return std::to_string(static_cast<std::int64_t>(value));
    // Hides the noise of binary fractions: 0.1 + 0.2 is 0.30000000000000004 and becomes 0.3.
    return shortest_text(std::round(value * places) / places);
}

std::string date_text(const DateSerial& serial) {
    using namespace std::chrono;
    constexpr double milliseconds_a_day = 86'400'000, latest = 3'000'000; // days: beyond the year 9999
    constexpr sys_days first_day = year(1899) / December / 30;
    constexpr int days_1900_to_1904 = 1462,
                  first_day_after_the_missing_one = 60; // 1900 counts as a leap year

    // Also catches NaN, and keeps the sums below within the range of their integers.
    if (!(std::abs(serial.days) < latest)) return shortest_text(serial.days);
    // Zero is midnight only if the format shows a time; under a format of a day alone it is a day
    // like others.
    const bool is_time_alone = serial.days == 0 ? serial.shows_time : serial.days > 0 && serial.days < 1;
    if (serial.is_duration || is_time_alone) return clock_text(serial.days);
    double days = serial.days + (serial.since_1904 ? days_1900_to_1904 : 0);
    // Day 1 becomes 2 and so 1900-01-01, and 59 becomes 1900-02-28. Day 61 is 1900-03-01 without a
    // shift; day 60, which never existed, falls on 1900-02-28.
    if (days < first_day_after_the_missing_one) days += 1;

    // The minutes are cut off below, not rounded. Without the rounding here a fraction stored
    // slightly too small would show 07:29 for 07:30.
    const auto time = first_day + milliseconds(std::llround(days * milliseconds_a_day));
    const auto day = floor<std::chrono::days>(time);
    const year_month_day date(day);
    if (date.year() < year(0) || date.year() > year(9999)) return shortest_text(serial.days);
    if (time == day) return day_text(date);
    if (day == first_day) return clock_text(days);
    const hh_mm_ss clock(time - day);
    return fmt::format("{} {:02}:{:02}", day_text(date), clock.hours().count(), clock.minutes().count());
}

std::string_view boolean_text(bool value) { return value ? "true" : "false"; }

std::string_view error_text(std::uint8_t code) {
    constexpr std::pair<std::uint8_t, std::string_view> errors[] = {
        {0x00, "#NULL!"}, {0x07, "#DIV/0!"}, {0x17, "#REF!"}, {0x1D, "#NAME?"},
        {0x24, "#NUM!"},  {0x2A, "#N/A"},    {0x2B, "#DATA!"}};
    const auto* known = std::ranges::find(errors, code, &std::pair<std::uint8_t, std::string_view>::first);
    // Every code that is not in the list gets "#VALUE!", so there is a text for all of them.
    return known == std::end(errors) ? "#VALUE!" : known->second;
}

// Five digits and ten places are fifteen, all of which a double keeps through the rounding.
bool is_shown_as_written(std::string_view number) {
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    const std::string_view whole(number.begin(), std::ranges::find_if_not(number, is_digit));
    // A false only means that the number has to be parsed. That goes for "-5", which does not
    // begin with a digit, and for "007".
    if (whole.empty() || (whole.size() > 1 && whole[0] == '0')) return false;
    if (whole.size() == number.size()) return whole.size() <= 15;
    const std::string_view places = number.substr(whole.size() + 1);
    // "1.5" passes, but not "1.50", whose last zero number_text would drop.
    return number[whole.size()] == '.' && whole.size() <= 5 && !places.empty() && places.size() <= 10 &&
           places.back() != '0' && std::ranges::all_of(places, is_digit);
}

void CellStyles::add_format(std::uint32_t id, std::string_view pattern) {
    formats_[id] = kind_of_pattern(pattern);
}

void CellStyles::add_style(std::uint32_t format_id) { styles_.push_back(format_id); }

std::string CellStyles::text_of(double value, std::uint32_t style) const {
    const Kind found = kind(style);
    if (found == Kind::number) return number_text(value);
    return date_text({value, found == Kind::duration, since_1904_, found == Kind::time});
}

CellStyles::Kind CellStyles::kind(std::uint32_t style) const {
    // Catches up with the styles added since the last call. A kind once stored stays, even if its
    // format is added afterwards.
    while (kinds_.size() < styles_.size()) {
        const std::uint32_t id = styles_[kinds_.size()];
        const auto format = formats_.find(id);
        // A pattern from the file goes before the known meaning of the same id.
        kinds_.push_back(format == formats_.end() ? kind_of_known_format(id) : format->second);
    }
    return style < kinds_.size() ? kinds_[style] : Kind::number;
}

// A pattern of a date has letters for its parts; [h], [m] and [s] count on beyond a day.
CellStyles::Kind CellStyles::kind_of_pattern(std::string_view pattern) {
    // A date is only noted, as a later letter can still make it a time: "yyyy-mm-dd hh:mm" ends at
    // its "h", and "mm:ss" at its "s".
    Kind found = Kind::number;
    for (std::size_t at = 0; at < pattern.size(); ++at) {
        const char c = pattern[at];
        if (c == ';') break; // what follows is for negative numbers
        if (begins_with_general(pattern.substr(at))) break;
        // The character behind these is literal, a width or a filler, so a "d" there is no day.
        if (c == '\\' || c == '_' || c == '*') {
            ++at;
        } else if (c == '"' || c == '[') {
            const std::size_t end = pattern.find(c == '"' ? '"' : ']', at + 1);
            if (end == std::string_view::npos) break;
            const std::string_view inner = pattern.substr(at + 1, end - at - 1);
            // True for one letter, repeated or not, as in [h] or [mm]. [Red] and [$-409] are
            // skipped whole, and so is an "h" in quotes.
            const bool counts_time = !inner.empty() &&
                                     std::string_view("hmsHMS").find(inner[0]) != std::string_view::npos &&
                                     inner.find_first_not_of(inner[0]) == std::string_view::npos;
            if (c == '[' && counts_time) return Kind::duration;
            at = end;
        } else if (std::string_view("hsHS").contains(c)) {
            return Kind::time;
        } else if (std::string_view("dmyDMY").contains(c) || is_year_of_an_emperor(pattern.substr(at))) {
            found = Kind::date;
        }
    }
    return found;
}

// Those that every program knows without a pattern in the file.
CellStyles::Kind CellStyles::kind_of_known_format(std::uint32_t id) {
    if (id == 46) return Kind::duration;
    // Has to come before the dates, whose range from 27 to 36 includes 32 and 33.
    if ((id >= 18 && id <= 22) || id == 32 || id == 33 || id == 45 || id == 47) return Kind::time;
    const bool is_date = (id >= 14 && id <= 17) || (id >= 27 && id <= 36) || (id >= 50 && id <= 58);
    return is_date ? Kind::date : Kind::number;
}

} // namespace zizo
