/*
 * Checks pictures of windows and of screen areas against plain coloured windows at known places on
 * a virtual desktop. Windows appear and vanish with a delay, so a test first polls until the
 * expected colour is on the screen and only then takes the picture it examines. Places are given
 * in screen coordinates throughout, and a picture's "shows" rectangle ties its pixels to them.
 */
#include "platform/screen.h"
#include "support/test_windows.h"
#include "support/virtual_desktop.h"

namespace zizo {
namespace {

constexpr std::uint32_t red = 0xff0000, green = 0x00ff00, blue = 0x0000ff;

// Turns a screen place into a row and column of the picture: with "shows" starting at 300, 300,
// the place 310, 350 is row 50, column 10. The place must lie within the picture. The mask drops
// the top byte, which is no part of the colour.
std::uint32_t colour_at(const ScreenPicture& picture, Point place) {
    return picture.pixels.row(place.y - picture.shows.y)[place.x - picture.shows.x] & 0xffffff;
}

// Looks at a single pixel with our own windows included, so it can also wait for those. A failed
// picture counts as not showing the colour.
bool shows(Screen& screen, Point place, std::uint32_t colour) {
    const auto picture = screen.picture_of(Rect{place.x, place.y, 1, 1}, Screen::OurWindows::as_seen);
    return picture && colour_at(*picture, place) == colour;
}

TEST(Screen, pictures_a_covered_window_whole) {
    VirtualDesktop desktop;
    auto screen = desktop_screen();
    auto windows = desktop_windows();
    OtherProgram below{{.title = "Below", .place = {300, 300, 400, 300}, .colour = red}};
    ASSERT_TRUE(eventually([&] { return shows(*screen, {500, 450}, red); }));
    OtherProgram above{{.title = "Above", .place = {200, 200, 600, 500}, .colour = green}};
    // The upper window spans 200 to 800 across and 200 to 700 down, so it covers the lower one
    // entirely. Once green is seen, red can only come from the window's own content.
    ASSERT_TRUE(eventually([&] { return shows(*screen, {500, 450}, green); }));

    const auto picture = screen->picture_of(below.window());
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->shows, windows->rect(below.window()));
    EXPECT_EQ(picture->pixels.size(), (Size{picture->shows.width, picture->shows.height}));
    for (Point place : {Point{310, 350}, Point{500, 450}, Point{690, 590}})
        EXPECT_EQ(colour_at(*picture, place), red) << place.x << ", " << place.y;
}

TEST(Screen, leaves_our_own_windows_out) {
    // Runs with and without a window manager, since our windows have to be left out in both cases.
    for (auto manager : {VirtualDesktop::Manager::openbox, VirtualDesktop::Manager::none}) {
        VirtualDesktop desktop(manager);
        auto screen = desktop_screen();
        OtherProgram other({{.title = "Lower", .place = {300, 300, 400, 300}, .colour = red},
                            {.title = "Upper", .place = {500, 300, 400, 300}, .colour = green}});
        ASSERT_TRUE(eventually([&] { return shows(*screen, {600, 450}, green); }));
        XConnection x;
        // Opened over this process's own connection, which makes it one of our windows, while
        // OtherProgram's count as foreign. It lies across both of them and reaches past their left
        // edge.
        open_window(x, {.title = "Our panel", .place = {250, 350, 500, 150}, .colour = blue});
        // Without this wait the panel might be missing from the picture merely because it had not
        // been drawn yet.
        ASSERT_TRUE(eventually([&] { return shows(*screen, {600, 450}, blue); }));

        const auto picture = screen->picture_of(Rect{0, 0, 1920, 1080});
        ASSERT_TRUE(picture);
        EXPECT_EQ(colour_at(*picture, {400, 450}), red);
        EXPECT_EQ(colour_at(*picture, {600, 450}), green);
        EXPECT_EQ(colour_at(*picture, {280, 450}), 0u); // the bare desktop
    }
}

TEST(Screen, says_which_part_it_really_pictured) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none, "800x600x24");
    auto screen = desktop_screen();
    const auto monitors = screen->monitors();
    ASSERT_EQ(monitors.size(), 1u);
    EXPECT_EQ(monitors[0].bounds, (Rect{0, 0, 800, 600}));

    // Sticks out on the left and at the bottom. Across, -350 to 550 is cut to 0 to 550; down, 400
    // to 1300 is cut at 600, which leaves 550 by 200.
    const auto picture = screen->picture_of(Rect{-350, 400, 900, 900});
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->shows, (Rect{0, 400, 550, 200}));
    EXPECT_EQ(picture->pixels.size(), (Size{550, 200}));
    // One area has no width, the other begins at 900, right of the 800 wide screen.
    for (Rect nowhere : {Rect{10, 10, 0, 5}, Rect{900, 0, 10, 10}})
        EXPECT_EQ(screen->picture_of(nowhere).error().sentence, "Area size is invalid");
}

TEST(Screen, has_no_picture_of_a_window_that_is_not_to_be_seen) {
    VirtualDesktop desktop;
    auto screen = desktop_screen();
    OtherProgram program{{.title = "Hidden", .colour = red}};
    ASSERT_TRUE(eventually([&] { return screen->picture_of(program.window()).has_value(); }));
    XConnection x;
    xcb_unmap_window(x, xcb_window_t(program.window()));
    // xcb holds requests back in a buffer, so the unmapping has to be sent off before waiting for
    // its effect.
    xcb_flush(x);
    // Polls for the exact sentence, as the reason for a refusal may still change while the window
    // is going away.
    const auto is_refused_with = [&](std::string_view sentence) {
        return eventually([&] {
            const auto picture = screen->picture_of(program.window());
            return !picture && picture.error().sentence == sentence;
        });
    };
    EXPECT_TRUE(is_refused_with("window is minimized")); // once the window manager has let go of it
    program.leave();
    EXPECT_TRUE(is_refused_with("window is gone"));
}

TEST(Screen, has_the_same_colours_in_every_colour_format) {
    for (const char* format : {"640x480x16", "640x480x24", "640x480x30"}) {
        VirtualDesktop desktop(VirtualDesktop::Manager::none, format);
        auto screen = desktop_screen();
        XConnection x;
        // The pixel value of white depends on the colour depth, so it is taken from the screen,
        // while the picture must give 0xffffff for each format.
        const auto white = x.screen()->white_pixel;
        OtherProgram program{{.title = "White", .place = {100, 100, 200, 200}, .colour = white}};
        EXPECT_TRUE(eventually([&] { return shows(*screen, {150, 150}, 0xffffff); })) << format;
        EXPECT_TRUE(shows(*screen, {50, 50}, 0)) << format;
    }
}

} // namespace
} // namespace zizo
