/*
 * Plain value types for places, sizes and areas with whole-number coordinates, where y grows
 * downwards, and the overlap of two areas.
 */
#pragma once

#include <algorithm>
#include <cstdint>

namespace zizo {

struct Point {
    std::int32_t x = 0, y = 0;
    bool operator==(const Point&) const = default;
};

struct Size {
    std::int32_t width = 0, height = 0;
    bool operator==(const Size&) const = default;
};

struct Rect {
    std::int32_t x = 0, y = 0, width = 0, height = 0;
    bool operator==(const Rect&) const = default;
    // In 64 bits, since the sum may pass the 32-bit range: x = 2147483647 with width 1 gives
    // 2147483648.
    std::int64_t right() const { return std::int64_t{x} + width; }
    std::int64_t bottom() const { return std::int64_t{y} + height; }
    bool empty() const { return width <= 0 || height <= 0; }
    // The right and bottom edges lie outside: with x = 0 and width = 10, 9 is in it and 10 isn't.
    bool contains(Point point) const {
        return point.x >= x && point.x < right() && point.y >= y && point.y < bottom();
    }
};

inline Rect common_part(Rect one, Rect other) {
    const auto left = std::max(one.x, other.x), top = std::max(one.y, other.y);
    const auto right = std::min(one.right(), other.right()), bottom = std::min(one.bottom(), other.bottom());
    // Areas that only touch share nothing, and the result is at 0, 0.
    if (right <= left || bottom <= top) return {};
    return {left, top, std::int32_t(right - left), std::int32_t(bottom - top)};
}

} // namespace zizo
