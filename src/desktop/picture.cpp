// JPEG by libjpeg-turbo, PNG by libpng.
#include "desktop/picture.h"

#include "base/encoding.h"
#include "desktop/resize.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <png.h>
#include <turbojpeg.h>
#include <vector>

namespace zizo {

namespace {

Result<std::string> encode_jpeg(const Pixels& pixels, int quality) {
    struct Close {
        void operator()(void* encoder) const { tjDestroy(encoder); }
    };
    const std::unique_ptr<void, Close> encoder(tjInitCompress());
    const auto [width, height] = pixels.size();
    // The worst-case size for these dimensions. TJFLAG_NOREALLOC makes the encoder write into this
    // string instead of allocating a buffer of its own, so the room must suffice from the start;
    // `length` goes in as that room and comes out as the size of the JPEG.
    std::string file(tjBufSize(width, height, TJSAMP_420), '\0');
    auto* start = reinterpret_cast<unsigned char*>(file.data());
    unsigned long length = file.size();
    const int failed =
        tjCompress2(encoder.get(), reinterpret_cast<const unsigned char*>(pixels.row(0)), width, 0, height,
                    TJPF_BGRX, &start, &length, TJSAMP_420, quality, TJFLAG_FASTDCT | TJFLAG_NOREALLOC);
    if (failed) return fail(fmt::format("Failed to encode JPEG: {}", tjGetErrorStr2(encoder.get())));
    file.resize(length);
    return file;
}

Result<std::string> encode_png(const Pixels& pixels) {
    // PNG_FORMAT_BGRA reads the top byte as opacity, which TJPF_BGRX ignores for a JPEG. It is set
    // to 255 in a copy, since the caller's pixels are const and a zero there would make them
    // transparent.
    Pixels opaque(pixels.size());
    std::transform(pixels.row(0), pixels.row(0) + pixels.count(), opaque.row(0),
                   [](std::uint32_t pixel) { return pixel | 0xff000000; });

    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = png_uint_32(pixels.size().width);
    image.height = png_uint_32(pixels.size().height);
    image.format = PNG_FORMAT_BGRA;
    image.flags = PNG_IMAGE_FLAG_FAST;
    std::string file(PNG_IMAGE_PNG_SIZE_MAX(image), '\0');
    png_alloc_size_t length = file.size();
    if (!png_image_write_to_memory(&image, file.data(), &length, 0, opaque.row(0), 0, nullptr))
        return fail(fmt::format("Failed to encode PNG: {}", image.message));
    file.resize(length);
    return file;
}

// One channel that is 32 or more apart is enough; the differences aren't added up. So 0x000000 and
// 0x1f1f1f count as the same colour, 0x000000 and 0x000020 don't.
bool is_another_colour(std::uint32_t one, std::uint32_t other) {
    constexpr int visible_difference = 32;
    const auto differs = [&](int shift) {
        return std::abs(int(one >> shift & 255) - int(other >> shift & 255)) >= visible_difference;
    };
    return differs(16) || differs(8) || differs(0);
}

} // namespace

std::string Picture::data_url() const { return "data:image/jpeg;base64," + base64_encode(jpeg); }

Result<Picture> jpeg_picture(const Pixels& pixels, std::int32_t longest_side, int quality) {
    Pixels shown = fit_longest_side(pixels, longest_side);
    std::string jpeg = TRY(encode_jpeg(shown, quality));
    // Must be taken before `shown` is moved into the result.
    const PixelSignature signature = signature_of(shown);
    return Picture{std::move(shown), std::move(jpeg), signature};
}

Pixels fit_longest_side(const Pixels& pixels, std::int32_t longest_side) {
    const auto [width, height] = pixels.size();
    if (std::max(width, height) <= longest_side) return pixels;
    const float scale = float(longest_side) / float(std::max(width, height));
    const auto scaled = [&](std::int32_t side) {
        // From 4000 × 1 to a longest side of 1000 the scale is 0.25, and the height would round to
        // 0; the lower limit keeps one row.
        return std::max(1, std::int32_t(std::round(float(side) * scale)));
    };
    return resize(pixels, {scaled(width), scaled(height)});
}

Result<std::string> png_data_url(const Pixels& pixels) {
    return "data:image/png;base64," + base64_encode(TRY(encode_png(pixels)));
}

PixelSignature signature_of(const Pixels& pixels) {
    // Stretched to this size whatever the proportions, so that the pixels fill the signature
    // exactly.
    const auto small = resize(pixels, {48, 32});
    PixelSignature signature;
    std::transform(small.row(0), small.row(0) + small.count(), signature.begin(), [](std::uint32_t pixel) {
        const auto red = pixel >> 16 & 255, green = pixel >> 8 & 255, blue = pixel & 255;
        // The weights add up to 10000, so white gives 255 and the result fits into a byte.
        return std::uint8_t((red * 2126 + green * 7152 + blue * 722) / 10000);
    });
    return signature;
}

bool screen_changed(const PixelSignature& before, const PixelSignature& after) {
    constexpr int visible_difference = 9, noise = 2; // grey levels, places
    int changed = 0;
    for (std::size_t place = 0; place < before.size(); ++place)
        changed += std::abs(before[place] - after[place]) >= visible_difference;
    // At least three places must differ by 9 levels or more; one or two are taken for noise.
    return changed > noise;
}

bool shows_something_else(const Pixels& before, const Pixels& after) {
    constexpr std::int32_t line_height = 8, between_letters = 6, shortest_word = 12;
    const auto [width, height] = after.size();
    if (before.size().width != width || before.size().height != height) return true;
    // For each band of 8 rows this marks the columns in which some pixel differs, at whatever
    // height. A caret, however tall, marks just its few columns and so stays narrower than a word.
    std::vector<bool> differs;
    for (std::int32_t top = 0; top < height; top += line_height) {
        differs.assign(std::size_t(width), false);
        for (std::int32_t y = top; y < std::min(top + line_height, height); ++y) {
            const std::uint32_t *one = before.row(y), *other = after.row(y);
            if (std::equal(one, one + width, other)) continue;
            for (std::int32_t x = 0; x < width; ++x)
                if (is_another_colour(one[x], other[x])) differs[std::size_t(x)] = true;
        }
        std::int32_t start = -1, last = -1; // of the letters that differ and stand together
        for (std::int32_t x = 0; x < width; ++x) {
            if (!differs[std::size_t(x)]) continue;
            // Gaps of up to 6 columns are bridged: 10, 16 and 21 make one stretch of 21 - 10 + 1 =
            // 12 columns, which is enough. 10 and 17 are 7 apart, so the stretch starts anew at
            // 17.
            if (start < 0 || x - last > between_letters) start = x;
            last = x;
            if (last - start + 1 >= shortest_word) return true;
        }
    }
    return false;
}

} // namespace zizo
