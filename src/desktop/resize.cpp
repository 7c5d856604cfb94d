// Image resampling, in loops that the compiler turns into SIMD (AVX2 where there is one).
#include "desktop/resize.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <span>
#include <vector>

// A screen of two million pixels is made smaller several times a second while the agent works. So this counts
// in integers, in loops that the compiler turns into vector instructions; at its usual level it would not.
#pragma GCC optimize("O3")

namespace zizo {

namespace {

constexpr std::uint32_t whole = 256; // what the weights of one new pixel add up to

// The old pixels that make up a new one, along one direction.
struct Sources {
    std::int32_t first = 0;
    std::vector<std::uint16_t> weights;
};

Sources sources_of(std::int32_t place, std::int32_t old_length, std::int32_t new_length) {
    const double ratio = double(old_length) / new_length, reach = std::max(ratio, 1.0);
    const double centre = (place + 0.5) * ratio;
    const auto first = std::max(0, std::int32_t(std::ceil(centre - reach - 0.5)));
    const auto end = std::min(old_length, std::int32_t(std::floor(centre + reach - 0.5)) + 1);
    std::vector<double> exact;
    for (auto source = first; source < end; ++source)
        exact.push_back(std::max(0.0, 1 - std::abs(source + 0.5 - centre) / reach));
    const double sum = std::accumulate(exact.begin(), exact.end(), 0.0);

    // Rounding the running sum instead of each weight keeps their total, so an even area keeps its colour.
    Sources sources{first, {}};
    double running = 0;
    std::uint32_t given = 0;
    for (double weight : exact) {
        running += weight;
        const auto until_here = std::uint32_t(std::lround(running / sum * whole));
        sources.weights.push_back(std::uint16_t(until_here - given));
        given = until_here;
    }
    return sources;
}

// One new row, as wide as the old ones, with 16 bits for each colour.
#if defined(__x86_64__) && !defined(__SANITIZE_THREAD__) // the choice is made before that sanitizer is up
[[gnu::target_clones("avx2", "default")]] // twice as many colours at once, where the processor can
#endif
void mix_rows(const std::uint8_t* __restrict colours, std::span<std::uint16_t> mixed, const Sources& rows) {
    const std::size_t count = mixed.size();
    auto* __restrict sums = mixed.data();
    std::fill_n(sums, count, whole / 2); // so that the division rounds
    for (const std::uint16_t weight : rows.weights) {
        for (std::size_t i = 0; i < count; ++i)
            sums[i] = std::uint16_t(sums[i] + colours[i] * weight);
        colours += count;
    }
    for (std::size_t i = 0; i < count; ++i)
        sums[i] = std::uint16_t(sums[i] / whole);
}

// The four colours of a pixel lie in one number, so one multiplication weights them all. None runs into its
// neighbour, since the weights add up to no more than a colour's upper eight bits have room for.
std::uint32_t mix_neighbours(const std::uint16_t* colours, const Sources& columns) {
    std::uint64_t sum = 0x0080'0080'0080'0080;
    for (const std::uint64_t weight : columns.weights) {
        std::uint64_t pixel;
        std::memcpy(&pixel, colours, sizeof pixel);
        sum += pixel * weight;
        colours += 4;
    }
    const std::uint64_t bytes = sum >> 8 & 0x00ff'00ff'00ff'00ff;
    const std::uint64_t pairs = (bytes | bytes >> 8) & 0x0000'ffff'0000'ffff;
    return std::uint32_t(pairs | pairs >> 16);
}

} // namespace

Pixels resize(const Pixels& pixels, Size size) {
    if (size == pixels.size()) return pixels;
    const auto [old_width, old_height] = pixels.size();
    std::vector<Sources> columns;
    for (std::int32_t x = 0; x < size.width; ++x)
        columns.push_back(sources_of(x, old_width, size.width));

    Pixels result(size);
    std::vector<std::uint16_t> line(4 * std::size_t(old_width));
    for (std::int32_t y = 0; y < size.height; ++y) {
        const auto rows = sources_of(y, old_height, size.height);
        mix_rows(reinterpret_cast<const std::uint8_t*>(pixels.row(rows.first)), line, rows);
        auto* new_pixel = result.row(y);
        for (const auto& sources : columns)
            *new_pixel++ = mix_neighbours(&line[4 * std::size_t(sources.first)], sources);
    }
    return result;
}

} // namespace zizo
