/*
 * Reduces text to lower-case words with one blank between them and at both ends, then looks for
 * phrases in that key. The outer blanks let a phrase at the very start or end be found like one in
 * the middle. has_real_word works on the raw text.
 */
#include "agent/run/prompt/phrases.h"

#include "base/text.h"

#include <algorithm>

namespace zizo {

std::string text_match_key(std::string_view text) {
    constexpr char32_t apostrophe = U'\'', curly_apostrophe = U'\u2019';
    std::string words = " ";
    for (char32_t character : to_characters(text)) {
        if (character == curly_apostrophe) character = apostrophe;
        if (character == apostrophe || is_letter_or_digit(character))
            append_character(words, character);
        else if (!words.ends_with(' '))
            words += ' ';
    }
    if (!words.ends_with(' ')) words += ' ';
    return lower_case(words);
}

bool contains_any_phrase(std::string_view key, std::span<const std::string_view> phrases) {
    return std::ranges::any_of(phrases, [&](std::string_view phrase) {
        // A hit within a word doesn't end the search: in " start art " the phrase "art" is found
        // at 3, after a "t", and then at 7, between blanks.
        for (std::size_t place = key.find(phrase); place != std::string_view::npos;
             place = key.find(phrase, place + 1)) {
            const std::size_t end = place + phrase.size();
            if (place > 0 && key[place - 1] == ' ' && end < key.size() && key[end] == ' ') return true;
        }
        return false;
    });
}

bool has_real_word(std::string_view text) {
    bool after_letter = false;
    for (const char32_t character : to_characters(text)) {
        const bool letter = is_letter(character);
        if (letter && after_letter) return true;
        after_letter = letter;
    }
    return false;
}

} // namespace zizo
