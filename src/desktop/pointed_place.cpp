/*
 * Compares an earlier picture of the screen with a later one, either around one place or strip by
 * strip over the whole. Pieces cut from both are first compared by their pixels, and only where
 * these differ are they turned into pictures of their edges, which a mere change of colours leaves
 * much the same. Around a place, matching edges aren't enough: the wider surroundings must not
 * have changed in brightness for the most part either.
 */
#include "desktop/pointed_place.h"

#include "desktop/picture.h"

#include <algorithm>
#include <cstdlib>

namespace zizo {

namespace {

// Near a border the piece is cut off, not moved: 80 × 16 around (10, 5) would start at (-30, -3),
// so 50 × 13 remain. Pictures of equal size give pieces of equal size, on which the comparisons
// below rely.
Pixels part_around(const Pixels& whole, Point place, Size wanted) {
    const Size size = whole.size();
    const Rect part =
        common_part({place.x - wanted.width / 2, place.y - wanted.height / 2, wanted.width, wanted.height},
                    {0, 0, size.width, size.height});
    Pixels copy({part.width, part.height});
    for (std::int32_t row = 0; row < part.height; ++row)
        std::copy_n(whole.row(part.y + row) + part.x, part.width, copy.row(row));
    return copy;
}

int brightness(std::uint32_t pixel) {
    return int((pixel >> 16 & 255) * 3 + (pixel >> 8 & 255) * 6 + (pixel & 255)) / 10;
}

// Its upright edges as a grey picture, each as sharp as it is beside what else is to be seen around it. So
// the same letters look the same there, whether they are black on white or white on blue.
Pixels shapes_in(const Pixels& part) {
    constexpr std::int32_t lines_around = 2, columns_around = 6;
    constexpr int least_contrast = 24;
    const auto [width, height] = part.size();
    Pixels shapes(part.size());
    for (std::int32_t y = 0; y < height; ++y)
        for (std::int32_t x = 0; x < width; ++x) {
            int darkest = 255, brightest = 0;
            for (auto line = std::max(y - lines_around, 0); line <= std::min(y + lines_around, height - 1);
                 ++line)
                for (auto column = std::max(x - columns_around, 0);
                     column <= std::min(x + columns_around, width - 1); ++column) {
                    const int here = brightness(part.row(line)[column]);
                    darkest = std::min(darkest, here);
                    brightest = std::max(brightest, here);
                }
            const std::uint32_t* row = part.row(y);
            const int edge = std::abs(brightness(row[std::min(x + 1, width - 1)]) - brightness(row[x]));
            // An edge as strong as the whole contrast around it gives 100, in black on white as in
            // grey on grey. The least contrast keeps faint noise faint: a step of 3 on an even
            // area gives 300 / 24 = 12, below the 32 at which colours count as different.
            const auto sharpness = std::uint32_t(edge * 100 / std::max(brightest - darkest, least_contrast));
            shapes.row(y)[x] = sharpness * 0x010101;
        }
    return shapes;
}

bool are_the_same_shapes(const Pixels& before, const Pixels& after) {
    const Pixels shapes = shapes_in(before);
    Pixels nothing(before.size());
    std::fill_n(nothing.row(0), nothing.count(), 0);
    // The earlier piece must have edges of its own, else two blank areas would pass for the same
    // thing.
    return shows_something_else(nothing, shapes) && !shows_something_else(shapes, shapes_in(after));
}

// What a page has put a sheet over shines through, and yet can't be clicked.
bool are_dimmed(const Pixels& before, const Pixels& after) {
    constexpr int light = 64, visible_difference = 32;
    std::size_t lit = 0, changed = 0;
    for (std::size_t place = 0; place < before.count(); ++place) {
        const int then = brightness(before.row(0)[place]), now = brightness(after.row(0)[place]);
        // Dark pixels have little light to lose and would outvote the others, so they don't count.
        // Without any lit ones the answer is false.
        if (then < light) continue;
        ++lit;
        changed += std::abs(then - now) >= visible_difference;
    }
    return changed * 2 > lit;
}

} // namespace

bool still_lies_there(const Pixels& seen, const Pixels& now, Point place) {
    constexpr Size pointed_at{80, 16}, surroundings{320, 160};
    if (seen.size() != now.size()) return false;
    const Pixels before = part_around(seen, place, pointed_at), after = part_around(now, place, pointed_at);
    if (!shows_something_else(before, after)) return true;
    return are_the_same_shapes(before, after) &&
           !are_dimmed(part_around(seen, place, surroundings), part_around(now, place, surroundings));
}

bool shows_other_shapes(const Pixels& before, const Pixels& after) {
    constexpr std::int32_t line_height = 16;
    const Size size = after.size(), line{size.width, line_height};
    if (before.size() != size) return true;
    for (Point place{size.width / 2, line_height / 2}; place.y < size.height; place.y += line_height) {
        const Pixels then = part_around(before, place, line), now = part_around(after, place, line);
        // The edges are worked out only for strips whose pixels differ, as they cost far more than
        // the first comparison.
        if (shows_something_else(then, now) && shows_something_else(shapes_in(then), shapes_in(now)))
            return true;
    }
    return false;
}

} // namespace zizo
