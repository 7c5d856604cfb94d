#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// Text as it lies in files.
namespace zizo {

struct FileEncoding {
    enum class Kind { utf8, utf16_little, utf16_big };
    Kind kind = Kind::utf8;
    std::size_t mark_bytes = 0; // of the byte-order mark at the beginning
};

// UTF-16 without a mark is known by its zero bytes, if it is Latin and little-endian. All else is UTF-8.
FileEncoding encoding_of(std::string_view bytes);
std::string decode_file_text(std::string_view bytes);                         // what is broken becomes U+FFFD
std::string encode_file_text(std::string_view text, FileEncoding::Kind kind); // without a mark

// From the character set of that name: "windows-1251", "Shift_JIS". One that nobody knows is taken for UTF-8.
std::string decode_character_set(std::string_view bytes, const std::string& name);

} // namespace zizo
