#pragma once

#include "agent/tools/outcome.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// Text as it lies in files.
namespace zizo {

struct FileEncoding {
    enum class Kind { utf8, utf16_little, utf16_big };
    Kind kind = Kind::utf8;
    std::size_t mark_bytes = 0; // of the byte-order mark at the beginning
};

// UTF-16 without a mark is known by its zero bytes when it is mostly Latin and little-endian. All else is
// UTF-8.
FileEncoding encoding_of(std::string_view bytes);
std::string decode_file_text(std::string_view bytes);                         // what is broken becomes U+FFFD
std::string encode_file_text(std::string_view text, FileEncoding::Kind kind); // without a mark

// The fewest lines that have to be added and removed; none when telling would take too long.
std::optional<ToolOutcome::ChangedLines> line_change_counts(std::string_view before, std::string_view after);

} // namespace zizo
