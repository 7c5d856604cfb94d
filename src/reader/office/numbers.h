#pragma once

#include <charconv>
#include <cstdint>
#include <optional>
#include <string_view>

namespace zizo {

// Digits, after a "+" at most; none for anything else and for what is too large.
inline std::optional<std::uint32_t> attr_u32(std::optional<std::string_view> text) {
    if (!text) return std::nullopt;
    if (text->starts_with('+')) text->remove_prefix(1);
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), number);
    if (error != std::errc() || end != text->data() + text->size()) return std::nullopt;
    return number;
}

} // namespace zizo
