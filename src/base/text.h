#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Text is UTF-8. A limit counts characters (Unicode scalar values), bytes or UTF-16 units: the name says
// which. Nothing here depends on the user's locale. Broken UTF-8 never throws: a broken piece counts as one
// U+FFFD.
namespace zizo {

std::size_t count_characters(std::string_view text);
std::size_t count_utf16_units(std::string_view text);

std::string_view first_characters(std::string_view text, std::size_t most);
std::string_view last_characters(std::string_view text, std::size_t most);
std::string_view first_bytes(std::string_view text, std::size_t most); // never cuts a character in two
std::string_view last_bytes(std::string_view text, std::size_t most);
std::string_view first_utf16_units(std::string_view text, std::size_t most);

// Longer texts end in "…": with it, the first has `most` characters in all, the second `most` and the "…".
std::string truncate_ellipsis(std::string_view text, std::size_t most);
std::string truncate_ellipsis_n(std::string_view text, std::size_t most);
// Longer texts end in a line that tells how long they were.
std::string truncate_chars_note(std::string_view text, std::size_t most);
// Longer texts lose their middle: a quarter of what stays is the beginning, the rest the end, a line between
// them.
std::string shorten_middle(std::string_view text, std::size_t most);

// White space as Unicode has it (White_Space).
std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);
bool is_blank(std::string_view text);
std::vector<std::string_view> split_words(std::string_view text); // at white space, none empty

std::string lower_case(std::string_view text); // full Unicode mapping, the same for every user
std::string upper_case(std::string_view text);
std::string lower_case_ascii(std::string_view text);
// For comparing: letter case, width, ligatures and invisible characters no longer differ.
std::string fold_look_alikes(std::string_view text);
bool equal_ignoring_ascii_case(std::string_view left, std::string_view right);
bool is_one_of(std::string_view text, std::span<const std::string_view> texts);

bool is_white_space(char32_t character);
bool is_letter(char32_t character);          // Alphabetic
bool is_letter_or_digit(char32_t character); // Alphabetic or any numeric character
bool is_control(char32_t character);
// The quotes, dashes and blanks of letters as the keyboard has them. All others stay as they are.
char32_t keyboard_sign(char32_t character);

std::optional<double> number_in(std::string_view text); // a finite one, and nothing else

std::vector<std::string_view> split(std::string_view text, std::string_view separator);
std::vector<std::string_view> split_lines(std::string_view text); // at "\n" and "\r\n"; no last empty line
std::string join(std::span<const std::string> pieces, std::string_view separator);
std::string replace_all(std::string text, std::string_view from, std::string_view to);

bool is_valid_utf8(std::string_view bytes);
std::string to_valid_utf8(std::string_view bytes); // what is broken becomes U+FFFD
std::string from_utf16(std::u16string_view units); // likewise
std::u16string to_utf16(std::string_view text);
std::u32string to_characters(std::string_view text);
std::string from_characters(std::u32string_view characters);
void append_character(std::string& text, char32_t character);

} // namespace zizo
