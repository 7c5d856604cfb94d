#include "base/encoding.h"
#include "desktop/picture.h"
#include "desktop/pointed_place.h"
#include "desktop/resize.h"
#include "desktop/screen_capture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <png.h>
#include <turbojpeg.h>

namespace zizo {
namespace {

Pixels painted(Size size, const std::function<std::uint32_t(std::int32_t x, std::int32_t y)>& colour) {
    Pixels pixels(size);
    for (std::int32_t y = 0; y < size.height; ++y)
        for (std::int32_t x = 0; x < size.width; ++x)
            pixels.row(y)[x] = colour(x, y);
    return pixels;
}

Pixels even(Size size, std::uint32_t colour) {
    return painted(size, [&](auto, auto) { return colour; });
}

int farthest_colour(std::uint32_t one, std::uint32_t other) {
    int farthest = 0;
    for (int shift = 0; shift < 24; shift += 8)
        farthest = std::max(farthest, std::abs(int(one >> shift & 255) - int(other >> shift & 255)));
    return farthest;
}

TEST(Picture, is_made_smaller_only_when_a_side_is_too_long) {
    struct Case {
        Size size;
        std::int32_t longest;
        Size fitted;
    };
    for (const auto& [size, longest, fitted] :
         {Case{{3000, 1000}, 1600, {1600, 533}}, Case{{1280, 720}, 1280, {1280, 720}},
          Case{{200, 100}, 1280, {200, 100}}, Case{{1, 3000}, 1280, {1, 1280}},
          Case{{5000, 1}, 1280, {1280, 1}}, Case{{1081, 1920}, 1280, {721, 1280}}})
        EXPECT_EQ(fit_longest_side(even(size, 0x123456), longest).size(), fitted);
}

TEST(Picture, keeps_its_colours_when_made_smaller) {
    const auto small = resize(even({1921, 1081}, 0xfe0180), {1277, 717});
    EXPECT_TRUE(std::all_of(small.row(0), small.row(0) + small.count(),
                            [](std::uint32_t pixel) { return (pixel & 0xffffff) == 0xfe0180; }));

    // A slope stays a slope, on both axes and in every colour.
    const auto slope = painted({600, 300}, [](auto x, auto y) {
        return std::uint32_t(x * 255 / 599) << 16 | std::uint32_t(y * 255 / 299) << 8 |
               std::uint32_t(255 - x * 255 / 599);
    });
    const auto half = resize(slope, {200, 100});
    for (Point place : {Point{0, 0}, Point{100, 50}, Point{199, 99}, Point{30, 80}})
        EXPECT_LE(farthest_colour(half.row(place.y)[place.x], slope.row(place.y * 3 + 1)[place.x * 3 + 1]),
                  2);
}

TEST(Picture, reaches_a_model_as_a_jpeg_of_what_was_seen) {
    const auto seen = painted({1920, 1080}, [](auto x, auto) { return x < 960 ? 0xd02010u : 0x1020d0u; });
    const auto picture = jpeg_picture(seen, 1280, 68);
    ASSERT_TRUE(picture);
    EXPECT_TRUE(picture->data_url().starts_with("data:image/jpeg;base64,/9j/"));

    const auto decoder = tjInitDecompress();
    const auto* file = reinterpret_cast<const unsigned char*>(picture->jpeg.data());
    int width = 0, height = 0, sampling = 0, colours = 0;
    ASSERT_EQ(tjDecompressHeader3(decoder, file, picture->jpeg.size(), &width, &height, &sampling, &colours),
              0);
    ASSERT_EQ((Size{width, height}), (Size{1280, 720}));
    Pixels decoded({width, height});
    ASSERT_EQ(tjDecompress2(decoder, file, picture->jpeg.size(),
                            reinterpret_cast<unsigned char*>(decoded.row(0)), width, 0, height, TJPF_BGRX, 0),
              0);
    tjDestroy(decoder);
    EXPECT_LE(farthest_colour(decoded.row(300)[100], 0xd02010), 6);
    EXPECT_LE(farthest_colour(decoded.row(300)[1200], 0x1020d0), 6);
}

TEST(Picture, reaches_a_page_as_a_png_that_nothing_shines_through) {
    const auto seen =
        painted({31, 17}, [](auto x, auto y) { return std::uint32_t(x * 8) << 16 | std::uint32_t(y * 15); });
    const auto url = png_data_url(seen);
    ASSERT_TRUE(url);
    constexpr std::string_view start = "data:image/png;base64,";
    ASSERT_TRUE(url->starts_with(start));
    const auto file = base64_decode(std::string_view(*url).substr(start.size()));
    ASSERT_TRUE(file);

    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    ASSERT_TRUE(png_image_begin_read_from_memory(&image, file->data(), file->size()));
    image.format = PNG_FORMAT_BGRA;
    ASSERT_EQ((Size{int(image.width), int(image.height)}), seen.size());
    Pixels decoded(seen.size());
    ASSERT_TRUE(png_image_finish_read(&image, nullptr, decoded.row(0), 0, nullptr));
    for (std::int32_t y = 0; y < 17; ++y)
        for (std::int32_t x = 0; x < 31; ++x)
            ASSERT_EQ(decoded.row(y)[x], seen.row(y)[x] | 0xff000000);
}

TEST(Picture, shows_whether_the_screen_has_changed) {
    PixelSignature before{}, after{};
    after[7] = after[700] = 200; // two places are noise
    EXPECT_FALSE(screen_changed(before, after));
    after[7] = after[700] = after[701] = 8;
    EXPECT_FALSE(screen_changed(before, after));
    after[7] = after[700] = after[701] = 9;
    EXPECT_TRUE(screen_changed(before, after));

    const auto page = even({1280, 720}, 0xffffff);
    const auto with_menu =
        painted({1280, 720}, [](auto x, auto y) { return x < 200 && y < 100 ? 0xd0d0d0u : 0xffffffu; });
    EXPECT_FALSE(screen_changed(signature_of(page), signature_of(even({1280, 720}, 0xfdfdfd))));
    EXPECT_TRUE(screen_changed(signature_of(page), signature_of(with_menu)));
}

TEST(Picture, shows_a_short_word_but_no_blinking_caret) {
    const auto page_with = [](std::int32_t width, std::int32_t height) {
        return painted({800, 600}, [=](auto x, auto y) {
            const bool inked = x >= 300 && x < 300 + width && y >= 203 && y < 203 + height;
            return inked ? 0x202020u : 0xffffffu;
        });
    };
    const auto empty = page_with(0, 0);
    EXPECT_FALSE(shows_something_else(empty, page_with(2, 16)));
    EXPECT_FALSE(shows_something_else(empty, page_with(9, 16))) << "a terminal's caret";
    EXPECT_TRUE(shows_something_else(empty, page_with(14, 10)));
    EXPECT_TRUE(shows_something_else(empty, even({800, 601}, 0xffffff)));
    EXPECT_FALSE(shows_something_else(empty, even({800, 600}, 0xf8f8f8)));
}

TEST(Picture, shows_the_same_button_in_other_colours) {
    struct Row {
        std::uint32_t background = 0xffffff, ink = 0x202020;
        std::uint32_t word = 1; // none: 0
    };
    // Between two other rows; a sheet over the page darkens all.
    const auto list = [](Row row, bool has_sheet = false) {
        return painted({800, 600}, [=](std::int32_t x, std::int32_t y) {
            const bool is_row = y >= 290 && y < 310;
            const Row here = is_row ? row : Row{.word = 7};
            const bool is_stroke = here.word && x >= 200 && x < 600 && y % 20 >= 4 && y % 20 < 16 &&
                                   (std::uint32_t(x) / 2 * (here.word + 3) + here.word) % 7 < 3;
            const std::uint32_t colour = is_stroke ? here.ink : here.background;
            return has_sheet ? colour >> 1 & 0x7f7f7f : colour;
        });
    };
    const auto stays = [&](Row before, const Pixels& now) {
        return still_lies_there(list(before), now, {400, 300});
    };
    EXPECT_TRUE(stays({}, list({.background = 0x3070c0, .ink = 0xffffff}))) << "selected";
    EXPECT_TRUE(stays({.ink = 0xb0b0b0}, list({}))) << "can be pressed now";
    EXPECT_FALSE(stays({}, list({.word = 2}))) << "another row";
    EXPECT_FALSE(stays({}, list({.background = 0x3070c0, .ink = 0xffffff, .word = 2})));
    EXPECT_FALSE(stays({}, list({}, true))) << "it can't be clicked through the sheet";
    EXPECT_FALSE(stays({.word = 0}, list({.background = 0x3070c0, .word = 0}))) << "nothing tells it";

    EXPECT_FALSE(shows_other_shapes(list({}), list({.background = 0xc0c0c0}))) << "pressed";
    EXPECT_TRUE(shows_other_shapes(list({}), list({.background = 0xc0c0c0, .word = 2})));
    EXPECT_TRUE(shows_other_shapes(list({.word = 0}), list({}))) << "a word more";
}

TEST(Picture, is_light_or_dark_as_people_see_it) {
    EXPECT_TRUE(is_light(even({300, 40}, 0xffffff)));
    EXPECT_FALSE(is_light(even({300, 40}, 0)));
    EXPECT_FALSE(is_light(even({300, 40}, 0xc8c8c8)));
    EXPECT_TRUE(is_light(even({300, 40}, 0xc9c9c9)));
    EXPECT_TRUE(is_light(even({1, 1}, 0x00ff00)));
    EXPECT_FALSE(is_light(even({1, 1}, 0x0000ff)));
}

} // namespace
} // namespace zizo
