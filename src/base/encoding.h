#pragma once

#include "base/result.h"

#include <optional>
#include <string>
#include <string_view>

namespace zizo {

std::string base64_encode(std::string_view bytes);
std::optional<std::string> base64_decode(std::string_view text); // strict: padding, no white space
// For what others wrote: white space may stand anywhere, and a failure says what is wrong.
Result<std::string> base64_decode_std(std::string_view text);
std::string hex_encode(std::string_view bytes);

// For one path segment or one query value: everything but letters, digits and "-._~" is escaped.
std::string percent_encode(std::string_view text);
std::string percent_decode(std::string_view text); // what is no valid escape stays as it is
std::string form_encode(std::string_view text);    // as a browser sends a form: "+" for a blank

std::string sha256(std::string_view bytes); // 32 raw bytes
std::string random_bytes(std::size_t count);
std::string random_uuid(); // version 4, lower case
bool equal_in_constant_time(std::string_view left, std::string_view right);

} // namespace zizo
