// Base64, hexadecimal and percent-encoding (RFC 3986); what is cryptographic comes from libsodium.
#include "base/encoding.h"

#include "base/text.h"

#include <fmt/format.h>
#include <openssl/sha.h>

#include <cstdlib>
#include <sodium.h>

namespace zizo {
namespace {

constexpr std::string_view base64_digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// The library picks the fastest code for this processor and opens the random source; it may be asked again.
void use_sodium() {
    // Initialized once, at the first call, even when several threads come at the same time.
    static const bool ready = sodium_init() >= 0;
    if (!ready) std::abort(); // no randomness: nothing secret could be made here
}

const unsigned char* raw(std::string_view bytes) {
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

constexpr bool is_unreserved(char byte) {
    return ('a' <= byte && byte <= 'z') || ('A' <= byte && byte <= 'Z') || ('0' <= byte && byte <= '9') ||
           byte == '-' || byte == '.' || byte == '_' || byte == '~';
}

constexpr int hex_value(char digit) {
    if ('0' <= digit && digit <= '9') return digit - '0';
    if ('a' <= digit && digit <= 'f') return digit - 'a' + 10;
    if ('A' <= digit && digit <= 'F') return digit - 'A' + 10;
    return -1;
}

std::string escape(std::string_view text, bool as_a_form) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    std::string escaped;
    escaped.reserve(text.size() + text.size() / 4);
    for (const char byte : text) {
        // A plain char may be negative and would then index outside `digits`. As it is, é in UTF-8
        // becomes %C3%A9.
        const auto value = static_cast<unsigned char>(byte);
        // A form differs in three points: "*" stays, "~" is encoded, and a space becomes "+"
        // instead of %20.
        if (as_a_form ? byte == '*' || (is_unreserved(byte) && byte != '~') : is_unreserved(byte))
            escaped += byte;
        else if (byte == ' ' && as_a_form)
            escaped += '+';
        else
            escaped += {'%', digits[value >> 4], digits[value & 15]};
    }
    return escaped;
}

// Of a text that cannot be decoded.
std::string base64_fault(std::string_view text) {
    const auto symbol = [&](std::string_view which, std::size_t at) {
        return fmt::format("Invalid {} {}, offset {}.", which, int(raw(text)[at]), at);
    };
    // `length` counts the symbols without the padding. For a text of nothing but "=",
    // find_last_not_of() gives npos, and adding 1 makes that 0.
    const std::size_t length = text.find_last_not_of('=') + 1, padding = text.size() - length;
    const std::size_t stranger = text.substr(0, length).find_first_not_of(base64_digits);
    if (stranger != std::string_view::npos) return symbol("symbol", stranger);
    // From here on the symbols themselves are valid, and the order of the checks decides which
    // fault is named. "QUJD====" has a "=" too early, at offset 4; "QUJDR" has the impossible
    // length 5; "QQ=" lacks padding.
    if (padding > 0 && length % 4 < 2) return symbol("symbol", length);
    if (length % 4 == 1) return fmt::format("Invalid input length: {}", length);
    if (length % 4 + padding != 4) return "Invalid padding";
    // What remains is a last symbol with bits that belong to no byte: in "QR==" the R, reported as
    // symbol 82 at offset 1.
    return symbol("last symbol", length - 1);
}

} // namespace

// By hand: libsodium's way hides from an onlooker what is written, which takes a millisecond for each
// picture.
std::string base64_encode(std::string_view bytes) {
    // Filled with "=" beforehand, so the places that are not written to are the padding.
    std::string text((bytes.size() + 2) / 3 * 4, '=');
    char* next = text.data();
    const auto write = [&](std::uint32_t three_bytes, int count) {
        // Takes groups of six bits from the top. For "A", 0x410000 gives 16 and 16, thus "QQ", and
        // two of the four "=" remain.
        for (int shift = 18; count-- > 0; shift -= 6)
            *next++ = base64_digits[three_bytes >> shift & 63];
    };
    const unsigned char* left = raw(bytes);
    for (std::size_t i = bytes.size() / 3; i > 0; --i, left += 3)
        write(std::uint32_t(left[0] << 16 | left[1] << 8 | left[2]), 4);
    // `left` has moved past the full groups of three and points at the one or two bytes that
    // remain.
    if (bytes.size() % 3 == 1) write(std::uint32_t(left[0] << 16), 2);
    if (bytes.size() % 3 == 2) write(std::uint32_t(left[0] << 16 | left[1] << 8), 3);
    return text;
}

std::optional<std::string> base64_decode(std::string_view text) {
    // Four symbols hold at most three bytes; padding makes it fewer, and resize() below cuts the
    // rest off.
    std::string bytes(text.size() / 4 * 3, '\0');
    std::size_t length = 0;
    const char* end = nullptr;
    const int refused =
        sodium_base642bin(reinterpret_cast<unsigned char*>(bytes.data()), bytes.size(), text.data(),
                          text.size(), nullptr, &length, &end, sodium_base64_VARIANT_ORIGINAL);
    // Given an end pointer, libsodium stops at a foreign character without calling that a failure.
    // Comparing the end makes sure that the whole text was read.
    if (refused || end != text.data() + text.size()) return std::nullopt;
    bytes.resize(length);
    return bytes;
}

Result<std::string> base64_decode_std(std::string_view text) {
    // Tried as it stands first, which spares most texts the copy. Base64 that is wrapped in lines
    // fails here and is joined below.
    if (auto bytes = base64_decode(text)) return std::move(*bytes);
    std::string symbols;
    for (const std::string_view word : split_words(text))
        symbols += word;
    if (auto bytes = base64_decode(symbols)) return std::move(*bytes);
    // Offsets in this message count within the joined symbols, without the white space of the
    // original text.
    return fail("invalid base64: " + base64_fault(symbols));
}

std::string hex_encode(std::string_view bytes) {
    // One byte more than the digits, because sodium_bin2hex() also writes a terminating zero.
    std::string text(bytes.size() * 2 + 1, '\0');
    sodium_bin2hex(text.data(), text.size(), raw(bytes), bytes.size());
    text.pop_back(); // the zero byte at its end
    return text;
}

std::string percent_encode(std::string_view text) { return escape(text, false); }

std::string form_encode(std::string_view text) { return escape(text, true); }

std::string percent_decode(std::string_view text) {
    std::string decoded;
    decoded.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        // A "%" needs two digits after it. "%41" becomes 4 * 16 + 1 = 65, "A", while "100%" and
        // "%zz" stay as they are. A "+" is not turned into a space.
        const bool has_two_more = text[i] == '%' && text.size() - i > 2;
        const int high = has_two_more ? hex_value(text[i + 1]) : -1;
        const int low = has_two_more ? hex_value(text[i + 2]) : -1;
        if (high < 0 || low < 0) {
            decoded += text[i];
        } else {
            decoded += static_cast<char>(high * 16 + low);
            i += 2;
        }
    }
    return decoded;
}

// By OpenSSL, which lets the processor do it, and takes a quarter of libsodium's time.
std::string sha256(std::string_view bytes) {
    // These are the 32 bytes themselves, not their hexadecimal digits.
    std::string digest(SHA256_DIGEST_LENGTH, '\0');
    SHA256(raw(bytes), bytes.size(), reinterpret_cast<unsigned char*>(digest.data()));
    return digest;
}

std::string random_bytes(std::size_t count) {
    use_sodium();
    std::string bytes(count, '\0');
    randombytes_buf(bytes.data(), bytes.size());
    return bytes;
}

std::string random_uuid() {
    std::string bytes = random_bytes(16);
    bytes[6] = static_cast<char>((bytes[6] & 0x0F) | 0x40); // version 4
    bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80); // the usual variant
    std::string text = hex_encode(bytes);
    // Positions in the finished text, which is why they must go in from left to right: each dash
    // moves what follows it.
    for (const std::size_t dash : {8, 13, 18, 23})
        text.insert(dash, 1, '-');
    return text;
}

bool equal_in_constant_time(std::string_view left, std::string_view right) {
    // sodium_memcmp() reads the same number of bytes from both sides, so the sizes must agree
    // first. A difference in size is answered at once; the constant time concerns the contents.
    return left.size() == right.size() && sodium_memcmp(left.data(), right.data(), left.size()) == 0;
}

} // namespace zizo
