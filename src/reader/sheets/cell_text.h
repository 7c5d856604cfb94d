#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// What stands in a spreadsheet's cell, and how it is shown.
namespace zizo {

struct DateSerial {
    double days = 0;
    bool is_duration = false;
    bool since_1904 = false; // else since 1900
    bool shows_time = false; // by its format, beside the day or alone
};

std::string number_text(double number);
std::string date_text(const DateSerial& serial);
std::string_view boolean_text(bool value);
std::string_view error_text(std::uint8_t code); // which the binary formats use
// Whether the text of this number is known to be these very characters, as that of most is.
bool is_shown_as_written(std::string_view number);

// Files store a date as a number. That it is one only its format says, and the cell's style names the format.
class CellStyles {
public:
    void set_since_1904(bool since_1904) { since_1904_ = since_1904; }
    void add_format(std::uint32_t id, std::string_view pattern); // such as "yyyy-mm-dd"
    void add_style(std::uint32_t format_id);                     // in their order; formats may follow later

    bool is_plain(std::uint32_t style) const { return kind(style) == Kind::number; }
    std::string text_of(double value, std::uint32_t style) const;

private:
    enum class Kind : std::uint8_t { number, date, time, duration }; // a time may have its day before it
    static Kind kind_of_pattern(std::string_view pattern);
    static Kind kind_of_known_format(std::uint32_t id);
    Kind kind(std::uint32_t style) const;

    std::map<std::uint32_t, Kind> formats_;
    std::vector<std::uint32_t> styles_;
    mutable std::vector<Kind> kinds_; // of the styles, once they were asked for
    bool since_1904_ = false;
};

} // namespace zizo
