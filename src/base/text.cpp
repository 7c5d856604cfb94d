// UTF-8 text; Unicode's case mapping and character properties come from ICU.
#include "base/text.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

namespace zizo {
namespace {

constexpr char32_t replacement = 0xFFFD;
constexpr std::string_view ellipsis = "…";

constexpr bool is_ascii(char byte) { return static_cast<unsigned char>(byte) < 0x80; }
// Bytes behind the first of a character have the form 10xxxxxx.
constexpr bool is_continuation(char byte) { return (static_cast<unsigned char>(byte) & 0xC0) == 0x80; }

// Most texts are mostly ASCII, so the long ones are passed over eight bytes at a time.
constexpr std::size_t block = 8;

// The mask picks the top bit of each of the eight bytes, which is set in every byte that isn't
// ASCII. memcpy allows any alignment.
bool is_ascii_block(const char* bytes) {
    std::uint64_t block_bytes;
    std::memcpy(&block_bytes, bytes, block);
    return (block_bytes & 0x8080808080808080) == 0;
}

// Gives the first place from `from` on that isn't ASCII, or the size of the text. `from` must not
// lie behind the end, since the subtraction is unsigned and would wrap.
std::size_t ascii_end(std::string_view text, std::size_t from) {
    while (text.size() - from >= block && is_ascii_block(text.data() + from))
        from += block;
    // Finishes what is shorter than a block, and finds the exact byte in a block that wasn't all
    // ASCII.
    while (from < text.size() && is_ascii(text[from]))
        ++from;
    return from;
}

bool is_all_ascii(std::string_view text) { return ascii_end(text, 0) == text.size(); }

// The character at `at`, which then stands behind it. -1: a broken piece.
UChar32 decode_next(std::string_view text, std::size_t& at) {
    UChar32 character;
    // Moves `at` by one byte at least, even over a broken piece, so loops built on this come to an
    // end.
    U8_NEXT(text.data(), at, text.size(), character);
    return character;
}

// Needs `at` < text.size(), because the first byte is read unasked. A broken piece comes back as
// U+FFFD, which a caller can't tell from a real one; where that matters, decode_next is used.
char32_t next_character(std::string_view text, std::size_t& at) {
    if (is_ascii(text[at])) return static_cast<unsigned char>(text[at++]);
    const UChar32 character = decode_next(text, at);
    return character < 0 ? replacement : static_cast<char32_t>(character);
}

// The mirror of next_character: `at` stands behind the character and then at its beginning. It
// must be greater than 0.
char32_t previous_character(std::string_view text, std::size_t& at) {
    if (is_ascii(text[at - 1])) return static_cast<unsigned char>(text[--at]);
    // A character has four bytes at most, and ICU counts in 32 bits.
    const std::string_view near = text.substr(0, at).substr(at - std::min<std::size_t>(at, 4));
    auto index = static_cast<std::int32_t>(near.size());
    UChar32 character;
    U8_PREV(reinterpret_cast<const std::uint8_t*>(near.data()), 0, index, character);
    // `index` now is where the character begins within `near`, so the difference is its length. In
    // "a€" with `at` 4, index goes from 4 to 1 and `at` becomes 1.
    at -= near.size() - static_cast<std::size_t>(index);
    return character < 0 ? replacement : static_cast<char32_t>(character);
}

// Where the character begins that the byte at `at` belongs to.
std::size_t character_begin(std::string_view text, std::size_t at) {
    // At most three continuation bytes follow a first byte, so looking back further is of no use.
    // In "a€" the byte at 3 belongs to the character at 1. The byte at `at` itself is read, so
    // `at` must lie within the text.
    const std::size_t near = at - std::min<std::size_t>(at, 3);
    auto index = static_cast<std::int32_t>(at - near);
    U8_SET_CP_START(reinterpret_cast<const std::uint8_t*>(text.data() + near), 0, index);
    return near + static_cast<std::size_t>(index);
}

std::size_t utf16_units(char32_t character) { return character > 0xFFFF ? 2 : 1; }

// Upper and lower case differ in one bit in ASCII: 'A' is 0x41 and 'a' is 0x61. Flipping it is
// right only within first to last, so bytes of longer characters stay as they are.
std::string ascii_with_case(std::string_view text, char first, char last) {
    std::string changed(text);
    for (char& byte : changed)
        byte ^= (first <= byte && byte <= last) ? 0x20 : 0;
    return changed;
}

using CaseFunction = void (*)(const char*, std::uint32_t, icu::StringPiece, icu::ByteSink&, icu::Edits*,
                              UErrorCode&);

std::string with_case(std::string_view text, CaseFunction change) {
    std::string changed;
    // Some characters grow when their case changes, hence the room to spare; it is a guess and no
    // limit.
    changed.reserve(text.size() + text.size() / 8);
    icu::StringByteSink<std::string> sink(&changed);
    UErrorCode error = U_ZERO_ERROR;
    // The empty name is the root locale: a Turkish user's "I" becomes "i" like everybody's.
    change("", 0, icu::StringPiece(text.data(), static_cast<std::int32_t>(text.size())), sink, nullptr,
           error);
    return changed;
}

} // namespace

std::size_t count_characters(std::string_view text) {
    // In valid text each character has exactly one byte that is no continuation: "a€" has 4 bytes,
    // 2 of them continuations, so 2 characters. In broken text that sum fails, and the pieces are
    // counted one by one.
    if (is_valid_utf8(text)) return text.size() - std::ranges::count_if(text, is_continuation);
    std::size_t count = 0;
    for (std::size_t at = 0; at < text.size(); ++count)
        next_character(text, at);
    return count;
}

std::size_t count_utf16_units(std::string_view text) {
    std::size_t count = 0;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t end = ascii_end(text, at);
        count += end - at;
        at = end;
        // ascii_end has stopped at the end or at a character beyond ASCII, so one is decoded
        // before the next run is skipped.
        if (at < text.size()) count += utf16_units(next_character(text, at));
    }
    return count;
}

std::string_view first_characters(std::string_view text, std::size_t most) {
    // A character takes at least one byte, so a text with no more bytes than `most` can't have too
    // many characters.
    if (text.size() <= most) return text;
    std::size_t at = 0;
    while (most > 0 && at < text.size()) {
        // Skips a block only while eight characters are still wanted, so that it can't overshoot
        // `most`.
        if (most >= block && text.size() - at >= block && is_ascii_block(text.data() + at)) {
            at += block;
            most -= block;
        } else {
            next_character(text, at);
            --most;
        }
    }
    return text.substr(0, at);
}

std::string_view last_characters(std::string_view text, std::size_t most) {
    if (text.size() <= most) return text;
    std::size_t at = text.size();
    while (most > 0 && at > 0) {
        // `at >= block` has to be asked before the block in front of `at` is read, or the pointer
        // would leave the text.
        if (most >= block && at >= block && is_ascii_block(text.data() + at - block)) {
            at -= block;
            most -= block;
        } else {
            previous_character(text, at);
            --most;
        }
    }
    return text.substr(at);
}

std::string_view first_bytes(std::string_view text, std::size_t most) {
    if (text.size() <= most) return text;
    // The byte at `most` is the first to go. If it begins a character the cut is there, else
    // before the character it belongs to: "a€" cut to 3 bytes leaves "a". The size check above
    // keeps this index valid.
    return text.substr(0, character_begin(text, most));
}

std::string_view last_bytes(std::string_view text, std::size_t most) {
    if (text.size() <= most) return text;
    const std::size_t earliest = text.size() - most;
    std::size_t begin = character_begin(text, earliest);
    // The earliest byte allowed lies inside a character, which is therefore left out whole. "€a"
    // with 2 bytes: earliest is 2, begin is 0 and moves on to 3, and "a" remains.
    if (begin < earliest) next_character(text, begin);
    return text.substr(begin);
}

std::string_view first_utf16_units(std::string_view text, std::size_t most) {
    // No character has more UTF-16 units than UTF-8 bytes, so a text this short fits.
    if (text.size() <= most) return text;
    std::size_t at = 0;
    while (at < text.size()) {
        if (most >= block && text.size() - at >= block && is_ascii_block(text.data() + at)) {
            at += block;
            most -= block;
            continue;
        }
        // Tries the character on a copy of the place, so that a surrogate pair with room for only
        // one unit is left out whole. The result may thus be one unit shorter than `most`.
        std::size_t behind = at;
        const std::size_t units = utf16_units(next_character(text, behind));
        if (units > most) break;
        most -= units;
        at = behind;
    }
    return text.substr(0, at);
}

std::string truncate_ellipsis(std::string_view text, std::size_t most) {
    if (first_characters(text, most).size() == text.size()) return std::string(text);
    // Without this, `most - 1` would wrap around to a huge number and the whole text would be
    // kept.
    if (most == 0) return {};
    // One character is given up for the "…": "abcdef" with 4 becomes "abc…", where
    // truncate_ellipsis_n makes "abcd…".
    return std::string(first_characters(text, most - 1)).append(ellipsis);
}

std::string truncate_ellipsis_n(std::string_view text, std::size_t most) {
    const std::string_view kept = first_characters(text, most);
    std::string cut(kept);
    if (kept.size() < text.size()) cut += ellipsis;
    return cut;
}

std::string truncate_chars_note(std::string_view text, std::size_t most) {
    std::string cut(first_characters(text, most));
    // The views are cut from the front, so fewer bytes mean that something was dropped. The whole
    // text is counted only then.
    if (cut.size() < text.size())
        cut += "\n…[truncated, " + std::to_string(count_characters(text)) + " chars total]";
    return cut;
}

// The line in the middle comes on top of `most`. With 100 characters and a limit of 10, the first
// 2 and the last 8 stay and the line tells of 90; taking the end as the remainder keeps the sum
// right when `most` isn't divisible by 4.
std::string shorten_middle(std::string_view text, std::size_t most) {
    const std::size_t count = count_characters(text);
    if (count <= most) return std::string(text);
    std::string cut(first_characters(text, most / 4));
    cut += "\n…[" + std::to_string(count - most) + " chars omitted from the middle]…\n";
    return cut.append(last_characters(text, most - most / 4));
}

std::string_view trim(std::string_view text) { return trim_start(trim_end(text)); }

std::string_view trim_start(std::string_view text) {
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t begin = at;
        if (!is_white_space(next_character(text, at))) return text.substr(begin);
    }
    // An empty view at the end of the text, still pointing into it.
    return text.substr(text.size());
}

std::string_view trim_end(std::string_view text) {
    for (std::size_t at = text.size(); at > 0;) {
        const std::size_t end = at;
        if (!is_white_space(previous_character(text, at))) return text.substr(0, end);
    }
    return text.substr(0, 0);
}

bool is_one_of(std::string_view text, std::span<const std::string_view> texts) {
    return std::ranges::find(texts, text) != texts.end();
}

bool is_blank(std::string_view text) { return trim_start(text).empty(); }

// `begin` is where the present word starts, and every white space character moves it behind
// itself. With two blanks in a row `end` equals `begin`, so no empty word arises: " a  b" gives
// "a" and "b". The views live no longer than the text.
std::vector<std::string_view> split_words(std::string_view text) {
    std::vector<std::string_view> words;
    std::size_t begin = 0;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t end = at;
        if (!is_white_space(next_character(text, at))) continue;
        if (end > begin) words.push_back(text.substr(begin, end - begin));
        begin = at;
    }
    if (begin < text.size()) words.push_back(text.substr(begin));
    return words;
}

std::string lower_case(std::string_view text) {
    // For ASCII alone both ways give the same, and flipping a bit spares the call to ICU.
    if (is_all_ascii(text)) return lower_case_ascii(text);
    return with_case(text, icu::CaseMap::utf8ToLower);
}

std::string upper_case(std::string_view text) {
    if (is_all_ascii(text)) return ascii_with_case(text, 'a', 'z');
    return with_case(text, icu::CaseMap::utf8ToUpper);
}

std::string lower_case_ascii(std::string_view text) { return ascii_with_case(text, 'A', 'Z'); }

std::string fold_look_alikes(std::string_view text) {
    if (is_all_ascii(text)) return lower_case_ascii(text);
    UErrorCode error = U_ZERO_ERROR;
    const icu::Normalizer2* folding = icu::Normalizer2::getNFKCCasefoldInstance(error);
    // Broken pieces become U+FFFD before the normalizer sees the text.
    const std::string valid = to_valid_utf8(text);
    std::string folded;
    icu::StringByteSink<std::string> sink(&folded);
    if (U_SUCCESS(error)) folding->normalizeUTF8(0, valid, sink, nullptr, error);
    // If ICU can't provide or apply the folding, letter case at least is evened out.
    return U_SUCCESS(error) ? folded : lower_case(text);
}

// Only A to Z are folded, byte by byte, so "É" and "é" still differ.
bool equal_ignoring_ascii_case(std::string_view left, std::string_view right) {
    const auto lower = [](char byte) {
        return 'A' <= byte && byte <= 'Z' ? static_cast<char>(byte | 0x20) : byte;
    };
    return std::ranges::equal(left, right, {}, lower, lower);
}

bool is_white_space(char32_t character) {
    // From '\t' to '\r' are tab, line feed, vertical tab, form feed and carriage return.
    if (character < 0x80) return character == ' ' || (character >= '\t' && character <= '\r');
    return u_isUWhiteSpace(static_cast<UChar32>(character));
}

bool is_letter(char32_t character) { return u_isUAlphabetic(static_cast<UChar32>(character)); }

bool is_letter_or_digit(char32_t character) {
    // Decimal digits, letter-like numbers and other numbers, so "½" counts as well.
    constexpr std::uint32_t numeric = U_GC_ND_MASK | U_GC_NL_MASK | U_GC_NO_MASK;
    return is_letter(character) || (U_GET_GC_MASK(static_cast<UChar32>(character)) & numeric) != 0;
}

// Only the category Cc. Invisible format characters such as the zero width joiner are not among
// them.
bool is_control(char32_t character) { return u_charType(static_cast<UChar32>(character)) == U_CONTROL_CHAR; }

char32_t keyboard_sign(char32_t character) {
    const auto is_between = [=](char32_t first, char32_t last) {
        return character >= first && character <= last;
    };
    if (is_between(U'\u2010', U'\u2015') || character == U'\u2212') return U'-';
    if (is_between(U'\u2018', U'\u201B')) return U'\'';
    if (is_between(U'\u201C', U'\u201F')) return U'"';
    return character == U'\u00A0' || character == U'\u202F' ? U' ' : character;
}

std::optional<double> number_in(std::string_view text) {
    double number = 0;
    // from_chars heeds no locale and takes neither leading blanks nor a "+".
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // "12px" stops before the end and "1e400" is out of range, so neither is a number. "inf" and
    // "nan" do parse, which is why isfinite is asked too.
    const bool is_all = error == std::errc() && end == text.data() + text.size();
    return is_all && std::isfinite(number) ? std::optional(number) : std::nullopt;
}

// Empty pieces are kept, so n separators give n + 1 pieces: ",a," at "," becomes "", "a" and "".
// An empty separator would be found everywhere without moving on; it gives the whole text as one
// piece.
std::vector<std::string_view> split(std::string_view text, std::string_view separator) {
    std::vector<std::string_view> pieces;
    std::size_t begin = 0;
    if (!separator.empty()) {
        for (std::size_t end; (end = text.find(separator, begin)) != text.npos;
             begin = end + separator.size()) {
            pieces.push_back(text.substr(begin, end - begin));
        }
    }
    pieces.push_back(text.substr(begin));
    return pieces;
}

std::vector<std::string_view> split_lines(std::string_view text) {
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        const std::size_t end = text.find('\n');
        std::string_view line = text.substr(0, end);
        // A "\r" goes only together with its "\n"; at the end of a last line without one it stays.
        if (end != text.npos && line.ends_with('\r')) line.remove_suffix(1);
        lines.push_back(line);
        // npos + 1 would be 0, and the loop would never end on a last line without "\n".
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
    }
    return lines;
}

std::string join(std::span<const std::string> pieces, std::string_view separator) {
    std::string joined;
    for (const std::string& piece : pieces) {
        // Compares addresses, not contents, so only the very first piece goes without a separator,
        // even if others equal it or it is empty.
        if (&piece != pieces.data()) joined += separator;
        joined += piece;
    }
    return joined;
}

// Goes through the text once and never searches what it has put in, so `to` may contain `from`.
// "aaa" with "aa" replaced by "a" gives "aa". An empty `from` changes nothing.
std::string replace_all(std::string text, std::string_view from, std::string_view to) {
    std::size_t found = from.empty() ? text.npos : text.find(from);
    if (found == text.npos) return text;
    std::string changed;
    changed.reserve(text.size());
    std::size_t begin = 0;
    for (; found != text.npos; found = text.find(from, begin)) {
        changed.append(text, begin, found - begin).append(to);
        begin = found + from.size();
    }
    return changed.append(text, begin);
}

bool is_valid_utf8(std::string_view bytes) {
    for (std::size_t at = ascii_end(bytes, 0); at < bytes.size(); at = ascii_end(bytes, at)) {
        if (decode_next(bytes, at) < 0) return false;
    }
    return true;
}

std::string to_valid_utf8(std::string_view bytes) {
    std::string valid;
    valid.reserve(bytes.size());
    // Everything before `written` has been dealt with. Valid stretches are copied only when a
    // broken piece or the end is reached: of "a", a stray 0xFF and "b", first "a" and U+FFFD are
    // written, then "b".
    std::size_t written = 0;
    for (std::size_t at = ascii_end(bytes, 0); at < bytes.size(); at = ascii_end(bytes, at)) {
        const std::size_t begin = at;
        if (decode_next(bytes, at) >= 0) continue;
        valid.append(bytes, written, begin - written);
        append_character(valid, replacement);
        written = at;
    }
    return valid.append(bytes, written);
}

std::string from_utf16(std::u16string_view units) {
    std::string text;
    text.reserve(units.size());
    for (std::size_t at = 0; at < units.size();) {
        UChar32 character;
        // A surrogate without its partner comes out as it is, and append_character makes it
        // U+FFFD.
        U16_NEXT(units.data(), at, units.size(), character);
        append_character(text, static_cast<char32_t>(character));
    }
    return text;
}

std::u16string to_utf16(std::string_view text) {
    std::u16string units;
    units.reserve(text.size());
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t end = ascii_end(text, at);
        // Each byte is widened to a unit by itself, which is right for ASCII only; ascii_end makes
        // sure of that.
        units.append(text.begin() + static_cast<std::ptrdiff_t>(at),
                     text.begin() + static_cast<std::ptrdiff_t>(end));
        at = end;
        // next_character must not be called at the end.
        if (at == text.size()) break;
        const char32_t character = next_character(text, at);
        // Beyond U+FFFF a character takes two units: U+1F600 becomes 0xD83D and 0xDE00.
        if (character > 0xFFFF)
            units += {U16_LEAD(character), U16_TRAIL(character)};
        else
            units += static_cast<char16_t>(character);
    }
    return units;
}

std::u32string to_characters(std::string_view text) {
    std::u32string characters;
    characters.reserve(text.size());
    for (std::size_t at = 0; at < text.size();)
        characters += next_character(text, at);
    return characters;
}

std::string from_characters(std::u32string_view characters) {
    std::string text;
    text.reserve(characters.size());
    for (const char32_t character : characters)
        append_character(text, character);
    return text;
}

void append_character(std::string& text, char32_t character) {
    if (character < 0x80) {
        text += static_cast<char>(character);
        return;
    }
    // Surrogates and numbers beyond Unicode have no valid UTF-8. This must come before the macro
    // below, which checks nothing.
    if (character > 0x10FFFF || U_IS_SURROGATE(character)) character = replacement;
    char bytes[U8_MAX_LENGTH];
    std::size_t length = 0;
    U8_APPEND_UNSAFE(bytes, length, character);
    text.append(bytes, length);
}

} // namespace zizo
