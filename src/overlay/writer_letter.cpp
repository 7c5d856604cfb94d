#include "overlay/writer_letter.h"

#include "base/comes_to_be.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <algorithm>
#include <utility>

namespace zizo {

struct PlaceInLetter {
    std::size_t paragraph = 0;
    std::int64_t letter = 0; // of that, as Writer tells it
    std::string before;      // what stands before it there, likewise
};

namespace {

constexpr Milliseconds between_looks = 30ms, slowest_program = 5s;

std::string form_of(const ClipboardContent& copy, const std::string& name) {
    const auto found = copy.other_forms.find(name);
    return found != copy.other_forms.end() ? found->second : "";
}

// Nothing but paragraphs that all look the same. The HTML has no sign of some fields, such as a page's
// number.
bool is_plain(const ClipboardContent& copy) {
    static const RegularExpression head("(?is)^.*<body[^>]*>"), more("(?i)<(?!p(?:re)?[ >]|br[ />])[a-z]"),
        paragraph("(?i)<p([^>]*)>"), field(R"(\\field\b)");
    const std::string body = head.replace_all(form_of(copy, "text/html"), "");
    const std::string rich = form_of(copy, "text/rtf");
    if (more.found_in(body) || rich.empty() || field.found_in(rich) || described(copy).has_things)
        return false;
    const auto paragraphs = paragraph.find_all(body);
    return std::ranges::all_of(paragraphs, [&](const RegularExpression::Match& each) {
        return each.groups[1] == paragraphs.front().groups[1];
    });
}

// Some line ends are within a paragraph.
std::ptrdiff_t count_paragraph_ends(std::string_view text, const ClipboardContent& copy) {
    static const RegularExpression line_break(R"((?<!\\)\\line\b)");
    return std::ranges::count(text, '\n') -
           std::ptrdiff_t(line_break.find_all(form_of(copy, "text/rtf")).size());
}

// From the caret to the end of its paragraph, or of a later one.
Result<> select_paragraphs(const QuillHands& hands, std::ptrdiff_t count) {
    do
        TRY(hands.press("ctrl+shift+down"));
    while (--count > 0);
    return {};
}

// Writer tells a hyphen, and counts it as a letter, where it has divided a word by itself.
bool ends_as_told(std::string_view line, std::string_view told) {
    for (; !told.empty(); told.remove_suffix(1))
        if (line.ends_with(told.back()))
            line.remove_suffix(1);
        else if (told.back() != '-')
            return false;
    return true;
}

// Letters of the line behind what is told of it. None: that is of another one.
std::optional<std::size_t> count_missing(std::string_view told, std::string_view line) {
    std::size_t end = line.size();
    while (end > 0 && !ends_as_told(line.substr(0, end), told))
        --end;
    if (end == 0 && !told.empty()) return std::nullopt;
    return count_utf16_units(line.substr(end));
}

// Writer acts on arrows later than on letters, and than it tells where its caret is. One that is put
// somewhere before it has come to rest loses the arrows that are still to come, so the words before it are
// looked at.
Result<> put_caret(const PlaceInLetter& place, const QuillHands& hands) {
    constexpr int most_tries = 4;
    for (int tries = 0; tries < most_tries; ++tries) {
        hands.input.wait_until_keys_are_read(slowest_program, hands.stop);
        TRY(hands.press(hands.keys.to_begin));
        TRY(hands.input.press_repeatedly(*key_named("ctrl"), *key_named("down"), place.paragraph,
                                         hands.stop));
        hands.input.wait_until_keys_are_read(slowest_program, hands.stop);
        std::unique_ptr<FieldText> told;
        FieldText::Caret last;
        const auto rests = [&] {
            told = hands.keyboard.text_in(hands.window, hands.stop);
            return told && last == std::exchange(last, told->caret(hands.stop));
        };
        if (!comes_to_be(rests, slowest_program, 2 * between_looks, hands.stop)) break;
        std::int64_t letter = place.letter;
        told->put_caret(letter, hands.stop);
        const auto is_there = [&] {
            const auto now = hands.keyboard.text_in(hands.window, hands.stop);
            const auto caret = now ? now->caret(hands.stop) : FieldText::Caret();
            if (caret.element != last.element || caret.place < letter) return false;
            const auto missing = count_missing(now->line_before_caret(hands.stop).value_or(""), place.before);
            if (missing.value_or(0) > 0) {
                letter = caret.place + std::int64_t(*missing);
                now->put_caret(letter, hands.stop);
            }
            return missing == 0U;
        };
        if (comes_to_be(is_there, 5 * between_looks, between_looks, hands.stop) &&
            hands.pause(between_looks) && is_there())
            return {};
    }
    return fail("Couldn't go back to where you were writing - click there before you write on.");
}

std::string_view last_line(std::string_view text) { return text.substr(text.rfind('\n') + 1); }

// There each line is a paragraph. Writer tells all hyphens as the same one.
PlaceInLetter place_in_pasted(std::string_view text, const UsersCaret& caret) {
    const std::size_t at = place_in_mended(caret.place, caret.text, text);
    const std::string_view before = first_characters(text, at), line = last_line(before);
    return {std::size_t(std::ranges::count(before, '\n')), std::int64_t(count_utf16_units(line)),
            replace_all(replace_all(std::string(line), "\u00AD", "-"), "\u2011", "-")};
}

} // namespace

Result<TakenText> take_whole_letter(const QuillHands& hands) {
    const auto told = hands.keyboard.text_in(hands.window, hands.stop);
    if (told && told->is_beside_text(hands.stop)) return TakenText{.has_more = true};
    const std::int64_t letter = told ? told->caret(hands.stop).place : -1;
    const std::string line = told ? told->line_before_caret(hands.stop).value_or("") : "";
    const std::string before = with_line_feeds(TRY(hands.copy_up_to_caret()));
    const auto up_to_caret = hands.last_copy();
    const auto text = hands.copy_all();
    const auto copy = hands.last_copy();
    if (text && !text->empty()) hands.let_go();
    const std::ptrdiff_t paragraph = count_paragraph_ends(before, TRY(up_to_caret));
    TakenText taken{.text = text.value_or(""), .whole_field = true};
    taken.caret = {.text = with_line_feeds(taken.text), .place = count_characters(before)};
    if (letter >= 0)
        taken.in_letter =
            std::make_shared<PlaceInLetter>(PlaceInLetter{std::size_t(paragraph), letter, line});
    const auto put_back = put_caret_back(taken, {}, hands);
    TRY(text);
    TRY(put_back);
    if (is_blank(taken.text)) return TakenText();
    taken.has_more = !is_plain(TRY(copy));
    return taken;
}

// If he has selected upwards, an arrow changes where that begins, and so it is selected downwards instead.
Result<std::string> leave_out_last_line_ends(std::string selected, const QuillHands& hands) {
    const auto told = hands.keyboard.text_in(hands.window, hands.stop);
    const std::int64_t begin = told ? told->caret(hands.stop).place : 0;
    const auto copy_after = [&](const Result<>& selecting) -> Result<std::string> {
        TRY(selecting);
        TRY(hands.pause(QuillHands::after_select));
        return hands.copy();
    };
    while (!is_blank(selected)) {
        const ClipboardContent copy = TRY(hands.last_copy());
        if (!ends_with_line_end(copy)) break;
        std::string changed = TRY(copy_after(hands.extend_selection("left", 1)));
        if (count_characters(changed) >= count_characters(selected)) {
            if (!told) return changed;
            hands.let_go();
            told->put_caret(begin, hands.stop);
            const std::ptrdiff_t line_ends = count_paragraph_ends(selected, copy);
            changed = TRY(copy_after(select_paragraphs(hands, line_ends - selected.starts_with('\n'))));
        }
        selected = std::move(changed);
    }
    return selected;
}

std::string to_paste_into_letter(std::string_view text) {
    return std::string(text) + (text.ends_with('\n') ? "\n" : "");
}

Result<> put_caret_back(const TakenText& letter, std::optional<std::string_view> pasted,
                        const QuillHands& hands) {
    if (!letter.in_letter) return letter.caret.put_back(hands, pasted.value_or(letter.caret.text));
    return put_caret(pasted ? place_in_pasted(*pasted, letter.caret) : *letter.in_letter, hands);
}

bool ends_with_line_end(const ClipboardContent& copied_letter) {
    static const RegularExpression last_line_is_empty(
        R"((?i)<(?:p|h[1-6])(?: [^>]*)?>(?:[\s\x00]|<(?:br|font|span|/(?!t))[^>]*>)*$)");
    return copied_letter.text.value_or("").ends_with('\n') ||
           last_line_is_empty.found_in(form_of(copied_letter, "text/html"));
}

} // namespace zizo
