/*
 * Checks how screen pictures are taken and how windows are found, listed and described, with
 * windows that are really opened on a virtual desktop. The fixture opens the desktop first and
 * then the screen, the windows and the capture that works on both. As windows appear and take the
 * focus with a delay, the tests poll with eventually before they compare pictures, titles or
 * records.
 */
#include "desktop/agent_window.h"
#include "desktop/cursor_context.h"
#include "desktop/open_windows.h"
#include "desktop/screen_capture.h"
#include "support/test_windows.h"
#include "support/virtual_desktop.h"

#include <fmt/format.h>

namespace zizo {
namespace {

constexpr std::uint32_t red = 0xff0000, green = 0x00ff00;

// Drops the top byte, so that the pixel can be compared with a plain 24-bit colour such as red.
std::uint32_t middle_of(const ScreenPicture& picture) {
    const auto [width, height] = picture.pixels.size();
    return picture.pixels.row(height / 2)[width / 2] & 0xffffff;
}

class ScreenCaptureTest : public testing::Test {
protected:
    // The order of these members matters: the desktop must be there before the screen and the
    // windows are opened on it, and it goes away after them.
    VirtualDesktop desktop;
    std::unique_ptr<Screen> screen = desktop_screen();
    std::unique_ptr<DesktopWindows> windows = desktop_windows();
    ScreenCapture capture{*screen, *windows};

    // Waits for both, since a window can have the focus before there is a picture of it.
    bool come_to_the_front(WindowId window) {
        return eventually([&] { return windows->foreground() == window && capture.capture_window(window); });
    }
};

TEST_F(ScreenCaptureTest, moves_an_area_onto_the_monitor_and_says_where_it_is) {
    struct Case {
        Rect asked, shown;
    };
    // An area that begins left of or above the monitor is moved and keeps its size: -100, -50
    // becomes 0, 0 with 400 by 300. One that runs over the right or lower edge is cut: from 1800,
    // 1000 there remain 1920 - 1800 = 120 by 1080 - 1000 = 80.
    for (const auto& [asked, shown] :
         {Case{{100, 200, 300, 400}, {100, 200, 300, 400}}, Case{{-100, -50, 400, 300}, {0, 0, 400, 300}},
          Case{{1800, 1000, 400, 400}, {1800, 1000, 120, 80}},
          Case{{-350, -350, 900, 900}, {0, 0, 900, 900}}}) {
        const auto picture = capture.capture_area(asked);
        ASSERT_TRUE(picture);
        EXPECT_EQ(picture->shows, shown);
        EXPECT_EQ(picture->pixels.size(), (Size{shown.width, shown.height}));
    }
    EXPECT_EQ(capture.capture_area({100, 100, 0, 50}).error().sentence,
              "Failed to capture region: Area size is invalid");
    // The second argument is the distance to each side: 10 - 200 = -190, 20 - 200 = -180, and a
    // width of 2 * 200. A doubled distance beyond 32 bits ends at INT32_MAX and doesn't wrap.
    EXPECT_EQ(area_around({10, 20}, 200), (Rect{-190, -180, 400, 400}));
    EXPECT_EQ(area_around({10, 20}, 4'000'000'000).width, INT32_MAX);
}

TEST_F(ScreenCaptureTest, shows_the_screen_as_the_model_gets_it) {
    // The picture shrinks to 1280 by 720, while the area it shows stays in monitor coordinates,
    // which are needed to map points back.
    const auto screenshot = capture.capture_screen();
    ASSERT_TRUE(screenshot);
    EXPECT_EQ(screenshot->shows, (Rect{0, 0, 1920, 1080}));
    EXPECT_EQ(screenshot->picture->pixels.size(), (Size{1280, 720}));
}

TEST_F(ScreenCaptureTest, takes_a_black_window_for_one_that_does_not_show_itself) {
    OtherProgram program{
        {.title = "Film", .place = {200, 200, 800, 600}, .colour = 0x070707, .unmanaged = true},
        {.title = "Letter", .place = {200, 200, 800, 600}, .colour = red, .unmanaged = true}};
    ASSERT_TRUE(eventually([&] { return capture.capture_window(program.window(1)).has_value(); }));
    EXPECT_EQ(middle_of(*capture.capture_window(program.window(1))), red);
    // The screen itself does deliver a picture of the film, so the error below comes from the
    // judgement that 0x070707 is as good as black.
    ASSERT_TRUE(screen->picture_of(program.window(0)));
    EXPECT_EQ(capture.capture_window(program.window(0)).error().sentence, "blank render");
}

TEST_F(ScreenCaptureTest, describes_the_window_under_the_pointer) {
    const std::string long_title(600, 'x');
    OtherProgram program{{.title = long_title, .place = {200, 200, 400, 300}, .class_name = "Editor"}};
    ASSERT_TRUE(come_to_the_front(program.window()));
    const auto under = cursor_context_at(*windows, {300, 300});
    // Of the 600 characters 511 are kept.
    EXPECT_EQ(under.window_title, std::string(511, 'x'));
    // The record of the foreground window has no pointer position, so x and y are 0.
    EXPECT_EQ(write_record(foreground_window_context(*windows)),
              fmt::format(R"({{"x":0,"y":0,"window_title":"{}","process_name":"{}","class_name":"Editor"}})",
                          under.window_title, under.process_name));
    EXPECT_EQ(external_window_at(*windows, {300, 300}), program.window());
    EXPECT_EQ(write_record(cursor_context_at(*windows, {1900, 1000})),
              R"({"x":1900,"y":1000,"window_title":"","process_name":"","class_name":""})");

    XConnection x;
    // The test opens this window itself, on top of the editor. It is described like others, but
    // external_window_at gives 0 for it and not the editor beneath.
    open_window(x, {.title = "Zizo Lens", .place = {200, 200, 400, 300}, .colour = green, .unmanaged = true});
    ASSERT_TRUE(
        eventually([&] { return cursor_context_at(*windows, {300, 300}).window_title == "Zizo Lens"; }));
    EXPECT_EQ(external_window_at(*windows, {300, 300}), 0u);
}

TEST_F(ScreenCaptureTest, lists_windows_for_the_model_and_finds_them_by_name) {
    OtherProgram program{{.title = "  Letter to Ann "},
                         {.title = "   "},
                         {.title = "Taskbar", .type = "_NET_WM_WINDOW_TYPE_DOCK"},
                         {.title = "Notes"}};
    // The desktop knows four windows; list_windows below leaves out the one with a blank title and
    // the dock.
    ASSERT_TRUE(eventually([&] { return windows->list().size() == 4; }));
    ASSERT_TRUE(windows->activate(program.window(3))); // the last one still gets the focus as a new window
    DesktopState run;
    AgentWindow agent_window(*windows, run);
    // The search ignores case and outer spaces, yet returns the title as the window has it. The
    // list shows it trimmed.
    EXPECT_EQ(focus_window_by_title(*windows, agent_window, " LETTER ").value(), "  Letter to Ann ");

    const Json list = list_windows(*windows);
    ASSERT_EQ(list["count"], 2);
    EXPECT_EQ(list["windows"][0]["title"], "Letter to Ann");
    EXPECT_EQ(list["windows"][0]["focused"], true);
    EXPECT_EQ(list["windows"][1]["title"], "Notes");
    EXPECT_EQ(list["windows"][1]["focused"], false);

    // The name of the process finds a window too.
    EXPECT_TRUE(
        focus_window_by_title(*windows, agent_window, list["windows"][0]["process"].get<std::string>()));
    EXPECT_EQ(focus_window_by_title(*windows, agent_window, " Nowhere").error().sentence,
              "no open window matches \"nowhere\" - check list_windows for the exact title");
    EXPECT_EQ(focus_window_by_title(*windows, agent_window, "  ").error().sentence,
              "title_contains is required");
}

} // namespace
} // namespace zizo
