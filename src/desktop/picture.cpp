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

namespace zizo {

namespace {

Result<std::string> encode_jpeg(const Pixels& pixels, int quality) {
    struct Close {
        void operator()(void* encoder) const { tjDestroy(encoder); }
    };
    const std::unique_ptr<void, Close> encoder(tjInitCompress());
    const auto [width, height] = pixels.size();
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

} // namespace

std::string Picture::data_url() const { return "data:image/jpeg;base64," + base64_encode(jpeg); }

Result<Picture> jpeg_picture(const Pixels& pixels, std::int32_t longest_side, int quality) {
    Pixels shown = fit_longest_side(pixels, longest_side);
    std::string jpeg = TRY(encode_jpeg(shown, quality));
    const PixelSignature signature = signature_of(shown);
    return Picture{std::move(shown), std::move(jpeg), signature};
}

Pixels fit_longest_side(const Pixels& pixels, std::int32_t longest_side) {
    const auto [width, height] = pixels.size();
    if (std::max(width, height) <= longest_side) return pixels;
    const float scale = float(longest_side) / float(std::max(width, height));
    const auto scaled = [&](std::int32_t side) {
        return std::max(1, std::int32_t(std::round(float(side) * scale)));
    };
    return resize(pixels, {scaled(width), scaled(height)});
}

Result<std::string> png_data_url(const Pixels& pixels) {
    return "data:image/png;base64," + base64_encode(TRY(encode_png(pixels)));
}

PixelSignature signature_of(const Pixels& pixels) {
    const auto small = resize(pixels, {48, 32});
    PixelSignature signature;
    std::transform(small.row(0), small.row(0) + small.count(), signature.begin(), [](std::uint32_t pixel) {
        const auto red = pixel >> 16 & 255, green = pixel >> 8 & 255, blue = pixel & 255;
        return std::uint8_t((red * 2126 + green * 7152 + blue * 722) / 10000);
    });
    return signature;
}

bool screen_changed(const PixelSignature& before, const PixelSignature& after) {
    constexpr int visible_difference = 9, noise = 2; // grey levels, places
    int changed = 0;
    for (std::size_t place = 0; place < before.size(); ++place)
        changed += std::abs(before[place] - after[place]) >= visible_difference;
    return changed > noise;
}

} // namespace zizo
