#pragma once

#include <span>
#include <string_view>
#include <vector>

// Hebrew, Arabic and their like are written from right to left, with English names and numbers the other way.
namespace zizo {

// For each line of a text: whether it begins at the right. Lines that no blank one parts go the same way.
std::vector<bool> lines_from_the_right(std::span<const std::string_view> lines);

struct DirectedPiece {
    std::u32string_view text;
    bool from_the_right;
};

// Pieces that go one way each, of a text in such a line.
std::vector<DirectedPiece> part_by_direction(std::u32string_view text, bool line_from_the_right);

} // namespace zizo
