#pragma once

#include "base/text.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace zizo {

// Little-endian values, one after the other. Behind the end there are only zeros, however much is asked for.
class ByteReader {
public:
    explicit ByteReader(std::string_view bytes) : rest_(bytes) {}

    template<class Number>
    Number take() {
        static_assert(std::endian::native == std::endian::little);
        Number number = 0;
        if (rest_.size() >= sizeof number) std::memcpy(&number, rest_.data(), sizeof number);
        skip(sizeof number);
        return number;
    }
    std::uint8_t u8() { return take<std::uint8_t>(); }
    std::uint16_t u16() { return take<std::uint16_t>(); }
    std::uint32_t u32() { return take<std::uint32_t>(); }
    double f64() { return take<double>(); }

    std::string_view bytes(std::size_t count) {
        const std::string_view taken = rest_.substr(0, count);
        skip(count);
        return taken;
    }
    std::string utf16(std::size_t units) {
        std::string_view taken = bytes(units > rest_.size() / 2 ? rest_.size() : units * 2);
        std::u16string text(taken.size() / 2, u'\0');
        taken.copy(reinterpret_cast<char*>(text.data()), text.size() * 2);
        return from_utf16(text);
    }
    void skip(std::size_t count) { rest_.remove_prefix(std::min(count, rest_.size())); }
    std::size_t left() const { return rest_.size(); }

private:
    std::string_view rest_;
};

// A number in the four bytes that spreadsheets use for short ones: a rounded double or an integer, perhaps
// hundredths.
inline double short_number(std::uint32_t packed) {
    constexpr std::uint32_t hundredths = 1, integer = 2;
    const double value = packed & integer ? static_cast<std::int32_t>(packed) >> 2
                                          : std::bit_cast<double>(std::uint64_t(packed & ~3u) << 32);
    return packed & hundredths ? value / 100 : value;
}

} // namespace zizo
