#pragma once

#include <string_view>
#include <vector>

namespace zizo {

// A part of a text, and what takes its place in the mended one.
struct MendedPart {
    std::string_view old, mended;

    bool differs() const { return old != mended; }
};

// Line by line. Only what stands around a line that was added or left out is one part.
std::vector<MendedPart> mended_lines(std::string_view text, std::string_view mended);
// Word by word. One after the other they make up both texts.
std::vector<MendedPart> mended_words(std::string_view text, std::string_view mended);

// In characters. Behind all words it stays as far from the end.
std::size_t place_in_mended(std::size_t place, std::string_view text, std::string_view mended);

std::string_view without_line_ends(std::string_view text);

} // namespace zizo
