/*
 * Decides from a file's bytes alone how its text is encoded, and converts both ways by that
 * decision. older_character_set() is the hinge: UTF-16, a mark, and valid or nearly valid UTF-8
 * leave it empty and the Unicode functions take over, while the rest gets its declared or likely
 * character set. encode_for_file() asks it again about the file's present bytes, so a text goes
 * back in the encoding it was read in.
 */
#include "base/text_in_file.h"

#include "base/character_set.h"
#include "base/file_text.h"
#include "base/text.h"

#include <unicode/ucnv.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <memory>

namespace zizo {

namespace {

bool is_ascii(unsigned char byte) { return byte < 0x80; }

// Damage in a text that else is UTF-8 makes no other encoding of it, nor does an end within a character.
bool is_mostly_utf8(std::string_view bytes) {
    std::int32_t at = 0, letters = 0, broken = 0;
    const std::int32_t end = static_cast<std::int32_t>(std::min<std::size_t>(bytes.size(), INT32_MAX));
    while (at < end) {
        const std::int32_t begin = at;
        std::int32_t letter = 0;
        U8_NEXT(bytes.data(), at, end, letter);
        letters += letter >= 0x80 ? 1 : 0;
        // A character that the end cuts short, such as E2 82 without its AC, is not held against
        // the text.
        const bool is_cut_off = at == end && at - begin > 1;
        broken += letter < 0 && !is_cut_off ? 1 : 0;
    }
    // In windows-1252 "café" gives no letter and one broken byte and is refused; pure ASCII gives
    // none of either and passes.
    return letters > 0 ? broken <= letters : broken == 0;
}

// The lines that tell: others only dilute them.
std::string lines_with_letters(std::string_view bytes) {
    constexpr std::size_t enough = 4 * 1024;
    std::string lines;
    for (const std::string_view line : split(bytes, "\n")) {
        if (lines.size() >= enough) break;
        if (!std::ranges::all_of(line, is_ascii)) lines.append(line.substr(0, enough)).append("\n");
    }
    return lines;
}

using Converter = std::unique_ptr<UConverter, decltype(&ucnv_close)>;

} // namespace

bool holds_text(std::string_view bytes) {
    constexpr std::size_t looked_at = 8192;
    // UTF-16 text is full of zero bytes, so only the rest is judged by them.
    if (encoding_of(bytes).kind != FileEncoding::Kind::utf8) return true;
    return !bytes.substr(0, looked_at).contains('\0');
}

std::string older_character_set(std::string_view bytes) {
    const FileEncoding encoding = encoding_of(bytes);
    if (encoding.kind != FileEncoding::Kind::utf8 || encoding.mark_bytes > 0) return "";
    if (is_valid_utf8(bytes) || is_mostly_utf8(bytes)) return "";
    const std::string declared = declared_character_set(bytes);
    return declared.empty() ? likely_character_set(lines_with_letters(bytes)) : declared;
}

std::string text_in_file(std::string_view bytes) {
    const std::string older = older_character_set(bytes);
    return older.empty() ? decode_file_text(bytes) : decode_character_set(bytes, older);
}

std::optional<std::string> encode_for_file(std::string_view text, std::string_view bytes) {
    const std::string older = older_character_set(bytes);
    if (older.empty()) return encode_file_text(text, encoding_of(bytes).kind);
    UErrorCode error = U_ZERO_ERROR;
    const Converter converter(ucnv_open(older.c_str(), &error), &ucnv_close);
    // By default ICU writes a substitute for a letter that the set lacks; stopping makes it the
    // failure that gives nullopt.
    ucnv_setFromUCallBack(converter.get(), UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
    const std::u16string units = to_utf16(text);
    std::string encoded(UCNV_GET_MAX_BYTES_FOR_STRING(units.size(), ucnv_getMaxCharSize(converter.get())),
                        '\0');
    const std::int32_t length =
        ucnv_fromUChars(converter.get(), encoded.data(), encoded.size(), units.data(), units.size(), &error);
    if (U_FAILURE(error)) return std::nullopt;
    encoded.resize(length);
    return encoded;
}

} // namespace zizo
