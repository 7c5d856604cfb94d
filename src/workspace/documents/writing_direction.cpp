/*
 * Decides for each line of a text at which side it begins, and cuts a line into pieces of one
 * direction. Both go by Unicode's direction of a letter; digits, blanks and signs have none of
 * their own here. The pieces are views, so the text must outlive them.
 */
#include "workspace/documents/writing_direction.h"

#include "base/text.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <optional>

namespace zizo {

namespace {

// Nothing for signs, which go as the letters around them do.
std::optional<bool> goes_from_the_right(char32_t letter) {
    const UCharDirection direction = u_charDirection(letter);
    if (direction == U_LEFT_TO_RIGHT) return false;
    if (direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC) return true;
    return std::nullopt;
}

std::optional<bool> first_direction(std::u32string_view text) {
    for (const char32_t letter : text)
        if (const auto direction = goes_from_the_right(letter)) return direction;
    return std::nullopt;
}

} // namespace

std::vector<bool> lines_from_the_right(std::span<const std::string_view> lines) {
    // Each line with a letter votes by its first one. Above 0 the text as a whole goes from the
    // right; a tie does not.
    std::ptrdiff_t most = 0;
    for (const std::string_view line : lines)
        if (const auto direction = first_direction(to_characters(line))) most += *direction ? 1 : -1;

    std::vector<bool> directions;
    for (auto begin = lines.begin(); begin != lines.end();) {
        // begin + 1 puts at least one line into a block, even a blank one, so the loop moves on.
        const auto end =
            std::find_if(begin + 1, lines.end(), [](std::string_view line) { return is_blank(line); });
        std::u32string block;
        for (auto line = begin; line != end; ++line)
            block += to_characters(*line);
        // An Arabic sentence may begin with an English name.
        const auto first = first_direction(block);
        const bool has_any = std::ranges::any_of(
            block, [](char32_t letter) { return goes_from_the_right(letter).value_or(false); });
        // Gives the lines of the block one value. Without letters they follow the whole text;
        // otherwise the block needs a letter from the right, and must either begin with one or
        // stand in a text that goes from the right.
        directions.resize(end - lines.begin(), first ? has_any && (*first || most > 0) : most > 0);
        begin = end;
    }
    return directions;
}

std::vector<DirectedPiece> part_by_direction(std::u32string_view text, bool line_from_the_right) {
    std::vector<DirectedPiece> pieces;
    const auto put = [&](std::size_t size, bool from_the_right) {
        if (size > 0) pieces.push_back({text.substr(0, size), from_the_right});
        text.remove_prefix(size);
    };
    const auto next = [&](bool from_the_right) {
        return std::ranges::find(text, std::optional(from_the_right), goes_from_the_right) - text.begin();
    };
    while (!text.empty()) {
        put(next(!line_from_the_right), line_from_the_right);
        // A number belongs to the name before it, a sign behind that to the line.
        std::size_t size = next(line_from_the_right);
        // In a Hebrew line "Office 365, " gives back the blank and the comma and keeps "Office
        // 365". The piece begins with a letter of its own direction, where the loop stops at the
        // latest.
        while (size > 0 && !goes_from_the_right(text[size - 1]) && !u_isdigit(text[size - 1]))
            --size;
        put(size, !line_from_the_right);
    }
    return pieces;
}

} // namespace zizo
