#pragma once

#include <optional>
#include <string>
#include <string_view>

// Whatever text a file holds: in UTF-8, in UTF-16, or in the encoding that its language had before Unicode.
// Excel and other programs for Windows still write all of them.
namespace zizo {

// The beginning of a file is enough for both.
bool holds_text(std::string_view bytes);
std::string older_character_set(std::string_view bytes); // "windows-1252"; empty for Unicode

std::string text_in_file(std::string_view bytes); // what is broken becomes U+FFFD

// For a file that has these bytes. Nothing if its character set lacks one of the letters.
std::optional<std::string> encode_for_file(std::string_view text, std::string_view bytes);

} // namespace zizo
