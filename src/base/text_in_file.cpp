// Older encodings are told by ICU's detector, as far as it is sure.
#include "base/text_in_file.h"

#include "base/file_text.h"
#include "base/text.h"

#include <unicode/ucnv.h>
#include <unicode/ucsdet.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <memory>
#include <span>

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
        const bool is_cut_off = at == end && at - begin > 1;
        broken += letter < 0 && !is_cut_off ? 1 : 0;
    }
    return letters > 0 ? broken <= letters : broken == 0;
}

// The lines that tell: others only dilute them.
std::string lines_with_letters(std::string_view bytes) {
    constexpr std::size_t enough = 16 * 1024;
    std::string lines;
    for (const std::string_view line : split(bytes, "\n")) {
        if (lines.size() >= enough) break;
        if (!std::ranges::all_of(line, is_ascii)) lines.append(line.substr(0, enough)).append("\n");
    }
    return lines;
}

// In Windows' set these are quotation marks and the like, which don't stand within words.
bool is_from_dos(std::string_view text) {
    constexpr std::string_view umlauts = "\x81\x84\x8E\x94\x99\x9A\xE1";
    const auto is_letter = [](char byte) { return (byte | 0x20) >= 'a' && (byte | 0x20) <= 'z'; };
    std::size_t within_words = 0, others = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (is_ascii(text[at])) continue;
        const bool is_within = at + 1 < text.size() && is_letter(text[at + 1]);
        ++(umlauts.contains(text[at]) && is_within ? within_words : others);
    }
    return within_words > others;
}

std::string most_likely_character_set(std::string_view text) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UCharsetDetector, decltype(&ucsdet_close)> detector(ucsdet_open(&error),
                                                                              &ucsdet_close);
    ucsdet_setText(detector.get(), text.data(), static_cast<std::int32_t>(text.size()), &error);
    std::int32_t count = 0;
    const UCharsetMatch** const found = ucsdet_detectAll(detector.get(), &count, &error);
    if (U_FAILURE(error)) return "";
    constexpr int sure = 45;
    for (const UCharsetMatch* match : std::span(found, count)) {
        const std::string name = ucsdet_getName(match, &error);
        if (U_FAILURE(error) || ucsdet_getConfidence(match, &error) < sure) break;
        if (!name.starts_with("UTF-")) return name;
    }
    return "";
}

using Converter = std::unique_ptr<UConverter, decltype(&ucnv_close)>;

} // namespace

bool holds_text(std::string_view bytes) {
    constexpr std::size_t looked_at = 8192;
    if (encoding_of(bytes).kind != FileEncoding::Kind::utf8) return true;
    return !bytes.substr(0, looked_at).contains('\0');
}

std::string older_character_set(std::string_view bytes) {
    const FileEncoding encoding = encoding_of(bytes);
    if (encoding.kind != FileEncoding::Kind::utf8 || encoding.mark_bytes > 0) return "";
    if (is_valid_utf8(bytes) || is_mostly_utf8(bytes)) return "";
    const std::string text = lines_with_letters(bytes);
    if (is_from_dos(text)) return "IBM850";
    const std::string found = most_likely_character_set(text);
    // What Windows calls so has some signs more, such as "€".
    if (found == "ISO-8859-2") return "windows-1250";
    if (found == "ISO-8859-7") return "windows-1253";
    if (found == "ISO-8859-9") return "windows-1254";
    if (!found.empty() && found != "ISO-8859-1") return found;
    // Of a few words alone the detector isn't sure. Where hardly a letter is Latin, they are likely Russian.
    const auto latin =
        std::ranges::count_if(text, [](char byte) { return (byte | 0x20) >= 'a' && (byte | 0x20) <= 'z'; });
    const auto others = std::ranges::count_if(text, [](char byte) { return !is_ascii(byte); });
    return others > 4 * latin && others > 4 ? "windows-1251" : "windows-1252";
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
