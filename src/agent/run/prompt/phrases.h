#pragma once

#include <span>
#include <string>
#include <string_view>

// Finding words in what people and models write, whatever its case and punctuation.
namespace zizo {

std::string text_match_key(std::string_view text); // " let's go on "
// The phrases in lower case, with single blanks.
bool contains_any_phrase(std::string_view key, std::span<const std::string_view> phrases);

bool has_real_word(std::string_view text); // two letters in a row

} // namespace zizo
