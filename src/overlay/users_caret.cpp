#include "overlay/users_caret.h"

#include "base/comes_to_be.h"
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

std::string letters_in(std::string_view text) {
    std::string letters = with_plain_blanks(text);
    std::erase_if(letters, [](char character) { return is_blank({&character, 1}); });
    return letters;
}

// Writer acts on arrows later than on letters, and than it tells where its caret is. So that is there only
// when it has stayed.
Result<> put_into_paragraph(const QuillHands& hands, std::size_t paragraph, std::int64_t letter) {
    TRY(hands.press(hands.keys.to_begin));
    TRY(hands.input.press_repeatedly(*key_named("ctrl"), *key_named("down"), paragraph, hands.stop));
    FieldText::Caret put;
    const auto has_stayed = [&] {
        const auto told = field_text_in(hands.window, hands.stop);
        if (!told) return false;
        const FieldText::Caret now = told->caret(hands.stop);
        if (now == put) return true;
        put = {now.element, letter};
        if (now != put) told->put_caret(letter, hands.stop);
        return false;
    };
    comes_to_be(has_stayed, time_to_put_in, between_looks, hands.stop);
    return {};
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
    for (auto line = lines.begin(); line != written; ++line)
        caret.place += line->letters.size() + 1;
    return is_blank(caret.text) ? std::nullopt : std::optional(caret);
}

// An editor may tell only what of its text is in sight.
void UsersCaret::count_in(std::string_view copied) {
    if (told_by && letters_in(text) == letters_in(copied)) return;
    const std::string plain = with_plain_blanks(copied);
    const std::size_t told = told_by ? plain.find(text) : 0;
    if (told == std::string::npos) return;
    place += count_characters(plain.substr(0, told));
    text = copied;
    told_by = nullptr;
}

Result<> UsersCaret::put_back(const QuillHands& hands, std::string_view now) const {
    hands.input.wait_until_keys_are_read(slowest_program, hands.stop);
    if (letter >= 0) return put_into_paragraph(hands, paragraph, letter);
    std::vector<FieldText::Line> lines;
    // A page tells a moment later what has become of its text.
    const auto is_told = [&] {
        lines = told_by->lines(hands.stop);
        return letters_in(text_of(lines)) == letters_in(now);
    };
    if (told_by) comes_to_be(is_told, time_to_put_in, between_looks, hands.stop);
    const std::string there = told_by ? text_of(lines) : std::string(now);
    std::size_t at = place_in_mended(place, text, there);
    if (at >= count_characters(there)) return hands.press(hands.keys.to_end);
    for (const FieldText::Line& line : lines) {
        if (at <= line.letters.size()) {
            (void)told_by->select(line, at, at, hands.stop);
            return {};
        }
        at -= line.letters.size() + 1;
    }
    TRY(hands.press(hands.keys.to_begin));
    return hands.input.press_repeatedly({}, *key_named("right"), at, hands.stop);
}

// In two parts, of which the second one ends there.
Result<> UsersCaret::paste_around(const QuillHands& hands, std::string_view now) const {
    const std::u32string characters = to_characters(now);
    const std::size_t at = place_in_mended(place, text, now);
    const std::string before = from_characters(std::u32string_view(characters).substr(0, at)),
                      behind = from_characters(std::u32string_view(characters).substr(at));
    const auto paste = [&](std::string_view part) {
        return part.empty() ? Result<>() : hands.keyboard.paste_text(part, {}, {}, hands.window.id);
    };
    TRY(paste(behind));
    if (before.empty()) return put_into_paragraph(hands, 0, 0);
    if (!behind.empty()) TRY(hands.press(hands.keys.to_begin));
    const auto pasted = paste(before);
    if (!pasted) (void)hands.press("ctrl+z"); // nothing of it may be missing
    return pasted;
}

} // namespace zizo
