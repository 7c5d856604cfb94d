// X11's GetImage, with MIT-SHM where the server has it.
#include "platform/linux/x11/pixel_reader.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

namespace zizo {

namespace {

const xcb_format_t* format_of_depth(const xcb_setup_t* setup, std::uint8_t depth) {
    const auto* first = xcb_setup_pixmap_formats(setup);
    const auto* end = first + xcb_setup_pixmap_formats_length(setup);
    const auto* found = std::find_if(first, end, [&](const auto& format) { return format.depth == depth; });
    return found == end ? nullptr : found;
}

const xcb_visualtype_t* colours_of_depth(const xcb_screen_t* screen, std::uint8_t depth) {
    for (auto depths = xcb_screen_allowed_depths_iterator(screen); depths.rem; xcb_depth_next(&depths)) {
        if (depths.data->depth != depth) continue;
        for (auto visuals = xcb_depth_visuals_iterator(depths.data); visuals.rem;
             xcb_visualtype_next(&visuals))
            if (visuals.data->_class == XCB_VISUAL_CLASS_TRUE_COLOR) return visuals.data;
    }
    return nullptr;
}

bool is_ours(const xcb_visualtype_t* colours) {
    return colours && colours->red_mask == 0xff0000 && colours->green_mask == 0xff00 &&
           colours->blue_mask == 0xff;
}

// One colour of a pixel, stretched or cut to eight bits.
std::uint32_t eight_bits(std::uint32_t pixel, std::uint32_t mask) {
    if (mask == 0) return 0;
    const auto highest = mask >> std::countr_zero(mask);
    return std::uint32_t(std::uint64_t{(pixel & mask) >> std::countr_zero(mask)} * 255 / highest);
}

void convert_row(const std::uint8_t* row, std::size_t pixel_bytes, const xcb_visualtype_t& colours,
                 std::span<std::uint32_t> converted) {
    for (auto& pixel : converted) {
        std::uint32_t theirs = 0;
        std::memcpy(&theirs, row, pixel_bytes);
        row += pixel_bytes;
        pixel = eight_bits(theirs, colours.red_mask) << 16 | eight_bits(theirs, colours.green_mask) << 8 |
                eight_bits(theirs, colours.blue_mask);
    }
}

} // namespace

std::optional<Pixels> PixelReader::read(xcb_drawable_t drawable, std::uint8_t depth, Rect part) {
    if (part.empty() || !x_.works()) return {};
    const auto* format = format_of_depth(xcb_get_setup(x_), depth);
    const bool as_it_is =
        format && format->bits_per_pixel == 32 && is_ours(colours_of_depth(x_.screen(), depth));
    if (as_it_is)
        if (auto pixels = read_shared(drawable, part)) return pixels;
    return read_over_connection(drawable, depth, part);
}

std::optional<Pixels> PixelReader::read_shared(xcb_drawable_t drawable, Rect part) {
    auto memory = memory_.take(std::size_t(part.width) * std::size_t(part.height) * 4);
    if (!memory) return {};
    const auto image = x_.ask(xcb_shm_get_image, xcb_shm_get_image_reply, drawable, part.x, part.y,
                              part.width, part.height, ~0u, XCB_IMAGE_FORMAT_Z_PIXMAP, memory->segment, 0);
    if (!image) return {};
    return Pixels({part.width, part.height}, std::move(memory->pixels));
}

std::optional<Pixels> PixelReader::read_over_connection(xcb_drawable_t drawable, std::uint8_t depth,
                                                        Rect part) {
    const auto reply = x_.ask(xcb_get_image, xcb_get_image_reply, XCB_IMAGE_FORMAT_Z_PIXMAP, drawable, part.x,
                              part.y, part.width, part.height, ~0u);
    const auto* format = format_of_depth(xcb_get_setup(x_), depth);
    const auto* colours = colours_of_depth(x_.screen(), depth);
    if (!reply || !format || !colours || format->bits_per_pixel % 8 != 0) return {};

    const std::size_t pixel_bytes = format->bits_per_pixel / 8, padding = format->scanline_pad / 8;
    const auto row_bytes = (std::size_t(part.width) * pixel_bytes + padding - 1) / padding * padding;
    const auto* data = xcb_get_image_data(reply.get());
    if (std::size_t(xcb_get_image_data_length(reply.get())) < row_bytes * std::size_t(part.height)) return {};

    Pixels pixels({part.width, part.height});
    for (std::int32_t y = 0; y < part.height; ++y) {
        const auto* row = data + std::size_t(y) * row_bytes;
        if (pixel_bytes == 4 && is_ours(colours))
            std::memcpy(pixels.row(y), row, std::size_t(part.width) * pixel_bytes);
        else
            convert_row(row, pixel_bytes, *colours, {pixels.row(y), std::size_t(part.width)});
    }
    return pixels;
}

} // namespace zizo
