/*
 * Converts between the bytes of a file and UTF-8 text. encoding_of() decides by the mark at the
 * beginning, or else by a look at the zero bytes; decode_file_text() drops the mark and puts
 * UTF-16 units together byte by byte, so the machine's own byte order doesn't matter.
 * encode_file_text() is the way back, and whoever wants a mark adds it. Named character sets go
 * through ICU instead.
 */
#include "base/file_text.h"

#include "base/text.h"

#include <unicode/ucnv.h>

#include <memory>

namespace zizo {

namespace {

using Kind = FileEncoding::Kind;

// Place of the low byte within a unit; the high one is at 1 minus this.
std::size_t low_byte(Kind kind) { return kind == Kind::utf16_little ? 0 : 1; }

bool is_latin_utf16(std::string_view bytes) {
    constexpr std::size_t looked_at = 400;
    if (bytes.size() < 4) return false;
    bytes = bytes.substr(0, looked_at);
    // Only the high bytes are looked at: "h\0i\0" passes, while one letter beyond U+00FF among the
    // first 200 units makes it UTF-8.
    for (std::size_t at = 1; at < bytes.size(); at += 2)
        if (bytes[at] != '\0') return false;
    return true;
}

} // namespace

FileEncoding encoding_of(std::string_view bytes) {
    if (bytes.starts_with("\xEF\xBB\xBF")) return {Kind::utf8, 3};
    if (bytes.starts_with("\xFF\xFE")) return {Kind::utf16_little, 2};
    if (bytes.starts_with("\xFE\xFF")) return {Kind::utf16_big, 2};
    return {is_latin_utf16(bytes) ? Kind::utf16_little : Kind::utf8, 0};
}

std::string decode_file_text(std::string_view bytes) {
    const FileEncoding encoding = encoding_of(bytes);
    bytes.remove_prefix(encoding.mark_bytes);
    if (encoding.kind == Kind::utf8) return to_valid_utf8(bytes);

    const std::size_t low = low_byte(encoding.kind);
    std::u16string units(bytes.size() / 2, u'\0');
    // Big-endian 04 16 has its low byte at 1: 0x16 | 0x04 << 8 is 0x0416. Without the unsigned
    // casts a byte from 0x80 on would spread its sign over the high half.
    for (std::size_t at = 0; at < units.size(); ++at)
        units[at] = static_cast<char16_t>(static_cast<unsigned char>(bytes[2 * at + low]) |
                                          static_cast<unsigned char>(bytes[2 * at + 1 - low]) << 8);
    // Half a unit at the end can't be read either.
    return from_utf16(units).append(bytes.size() % 2 == 0 ? "" : "\uFFFD");
}

std::string encode_file_text(std::string_view text, Kind kind) {
    if (kind == Kind::utf8) return std::string(text);
    const std::size_t low = low_byte(kind);
    const std::u16string units = to_utf16(text);
    std::string bytes(units.size() * 2, '\0');
    for (std::size_t at = 0; at < units.size(); ++at) {
        bytes[2 * at + low] = static_cast<char>(units[at] & 0xFF);
        bytes[2 * at + 1 - low] = static_cast<char>(units[at] >> 8);
    }
    return bytes;
}

std::string decode_character_set(std::string_view bytes, const std::string& name) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UConverter, decltype(&ucnv_close)> converter(ucnv_open(name.c_str(), &error),
                                                                       &ucnv_close);
    if (U_FAILURE(error)) return to_valid_utf8(bytes);
    // Two units for a byte leave room even where a single byte becomes a surrogate pair.
    std::u16string units(bytes.size() * 2, u'\0');
    const int length =
        ucnv_toUChars(converter.get(), units.data(), units.size(), bytes.data(), bytes.size(), &error);
    // After a failed conversion the text is empty, not cut off somewhere.
    units.resize(U_SUCCESS(error) ? length : 0);
    return from_utf16(units);
}

} // namespace zizo
