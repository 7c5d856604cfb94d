/*
 * Finds the user's caret in a field and sets it there again after the text was selected or
 * replaced. told_in reads it from the field's lines, as a count of characters from the start.
 * count_in turns that into a place in the whole copied text, and from then on the field isn't
 * asked any more. put_back carries the place over to the text that is there now and goes to it
 * through the field or, failing that, by keys.
 */
#include "overlay/users_caret.h"

#include "base/graphemes.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds between_looks = 10ms, time_to_put_in = 300ms, slowest_program = 5s;

std::string text_of(const std::vector<FieldText::Line>& lines) {
    std::string text;
    for (const FieldText::Line& line : lines)
        text += (&line == lines.data() ? "" : "\n") + line.text;
    return text;
}

// Comparing without white space lets two readings match that differ only in blank lines or line
// ends.
std::u32string letters_in(std::string_view text) {
    std::u32string letters = to_characters(text);
    std::erase_if(letters, is_white_space);
    return letters;
}

// Counts from 0 and skips white space: letter 2 of "a b c" is at 4. With too few letters it is the
// text's size.
std::size_t place_of_letter(std::size_t number, std::u32string_view text) {
    std::size_t at = 0;
    while (at < text.size() && (is_white_space(text[at]) || number-- > 0))
        ++at;
    return at;
}

} // namespace

std::optional<UsersCaret> UsersCaret::told_in(const QuillHands& hands) {
    if (!hands.field) return std::nullopt;
    const auto lines = hands.field->lines(hands.stop);
    const auto has_caret = [](const FieldText::Line& line) { return line.caret.has_value(); };
    const auto is_selected = [](const FieldText::Line& line) { return line.to > 0; };
    const auto written = std::ranges::find_if(lines, has_caret);
    if (written == lines.end() || std::ranges::any_of(lines, is_selected)) return std::nullopt;
    UsersCaret caret{text_of(lines), *written->caret, hands.field};
    // Each earlier line counts one more for its line end: caret 1 in the second of "ab" and "cde"
    // is place 4.
    for (auto line = lines.begin(); line != written; ++line)
        caret.place += line->letters.size() + 1;
    return is_blank(caret.text) ? std::nullopt : std::optional(caret);
}

// An editor may tell only what of its text is in sight, and blank lines between.
void UsersCaret::count_in(std::string_view copied) {
    if (told_by) {
        const std::u32string all = to_characters(copied), told = to_characters(text);
        const std::size_t shown = letters_in(copied).find(letters_in(text));
        // Not found, or nothing more in the copy: the place stays as told, and so does the field
        // to put it back through.
        if (shown == std::string::npos || letters_in(copied) == letters_in(text)) return;
        const std::size_t line = place > 0 ? told.rfind(U'\n', place - 1) + 1 : 0;
        const std::size_t letter = shown + letters_in(from_characters(told.substr(0, line))).size();
        const bool is_empty = line == told.size() || told[line] == U'\n';
        // The caret's line is found by the letters before it, then its column is added. With "Two
        // words" told of "One\n\nTwo words\nEnd" and place 4, letter 3 is at 5, the line begins at
        // 5 and the place becomes 9. An empty line has no letter of its own, so it is sought
        // behind the letter before.
        const std::size_t begin = !is_empty    ? all.rfind(U'\n', place_of_letter(letter, all)) + 1
                                  : letter > 0 ? all.find(U'\n', place_of_letter(letter - 1, all)) + 1
                                               : 0;
        place = begin + place - line;
    }
    text = copied;
    told_by = nullptr;
}

Result<> UsersCaret::put_back(const QuillHands& hands, std::string_view now) const {
    hands.input.wait_until_keys_are_read(slowest_program, hands.stop);
    std::vector<FieldText::Line> lines;
    // A page tells a moment later what has become of its text, and a busy one word by word.
    for (auto waited = 0ms; told_by && waited < time_to_put_in; waited += between_looks) {
        const std::string before = text_of(lines);
        lines = told_by->lines(hands.stop);
        if (letters_in(text_of(lines)) == letters_in(now)) break;
        // Each change starts the 300 ms anew, so only a text that has come to rest ends the wait
        // early.
        if (text_of(lines) != before) waited = 0ms;
        TRY(hands.pause(between_looks));
    }
    const std::string there = told_by ? text_of(lines) : std::string(now);
    const bool is_known = !text.empty(); // or it couldn't be copied
    std::size_t at = is_known ? place_in_mended(place, text, there) : place;
    if (is_known && at >= count_characters(there)) return hands.press(hands.keys.to_end);
    // Takes off each line passed and its line end: 4 in "ab" and "cde" leaves 1 in the second. A
    // copied text has no lines here and goes on to the keys.
    for (const FieldText::Line& line : lines) {
        if (at <= line.letters.size()) {
            (void)told_by->select(line, at, at, hands.stop);
            return {};
        }
        at -= line.letters.size() + 1;
    }
    TRY(hands.press(hands.keys.to_begin));
    // An arrow key passes a whole grapheme, which may be several characters.
    const std::size_t arrows = count_graphemes(first_characters(there, at));
    return hands.input.press_repeatedly({}, *key_named("right"), arrows, hands.stop);
}

} // namespace zizo
