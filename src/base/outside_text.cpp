/*
 * Prepares foreign text for two kinds of reader. For a prompt, on_one_line() flattens it and
 * framed() sets it between fences, with its heading flattened the same way; for people,
 * hidden_characters_shown() writes out what deceives() reports, and control characters too.
 */
#include "base/outside_text.h"

#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// Also than those that only look like backticks, or have something invisible between them.
std::string longer_than_any_in(std::string_view text) {
    constexpr std::u32string_view alike = U"`\u02CB\u1FEF\u2035\uFF40\u200B\u200C\u200D\u2060\uFEFF";
    // Starting from 2 makes the fence at least three backticks long. A backtick, U+200B and
    // another backtick count as a run of three and lead to a fence of four.
    std::size_t longest = 2, length = 0;
    for (const char32_t character : to_characters(text)) {
        length = alike.contains(character) ? length + 1 : 0;
        longest = std::max(longest, length);
    }
    return std::string(longest + 1, '`');
}

} // namespace

std::string on_one_line(std::string_view text) {
    // These two break lines but are no control characters in Unicode, so they have to be named.
    constexpr std::u32string_view separators = U"\u2028\u2029";
    std::string line;
    for (const char32_t character : to_characters(text))
        append_character(line, is_control(character) || separators.contains(character) ? U' ' : character);
    return line;
}

bool deceives(char32_t letter) {
    const bool turns_round = (letter >= 0x202A && letter <= 0x202E) ||
                             (letter >= 0x2066 && letter <= 0x2069) || letter == 0x200E || letter == 0x200F ||
                             letter == 0x061C;
    static constexpr char32_t unseen[] = {0xAD,   0x034F, 0x115F, 0x1160, 0x180E, 0x200B, 0x2060, 0x2061,
                                          0x2062, 0x2063, 0x2064, 0x2800, 0x3164, 0xFEFF, 0xFFA0};
    return turns_round || std::ranges::count(unseen, letter) > 0 || (letter >= 0xE0000 && letter <= 0xE007F);
}

std::string hidden_characters_shown(std::string_view text) {
    std::string shown;
    for (const char32_t letter : to_characters(text)) {
        // Line breaks and tabs stay, as they give the text its visible shape.
        const bool controls = is_control(letter) && letter != '\n' && letter != '\t';
        if (deceives(letter) || controls)
            shown += fmt::format("<U+{:04X}>", std::uint32_t(letter));
        else
            append_character(shown, letter);
    }
    return shown;
}

std::string framed(std::string_view heading, std::string_view text) {
    const std::string fence = longer_than_any_in(text);
    // The closing fence needs a line of its own, so a line break is added only where the text
    // lacks its last one. An empty text leaves the two fences on neighbouring lines.
    const std::string_view end_of_line = text.empty() || text.ends_with('\n') ? "" : "\n";
    return fmt::format("{}\n{}\n{}{}{}", on_one_line(heading), fence, text, end_of_line, fence);
}

} // namespace zizo
