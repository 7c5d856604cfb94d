/*
 * Checks how long a capture waits for the screen to come to rest, how the coordinates of a model
 * become points on the monitor, and how pictures of the user are passed on. The waiting runs on a
 * clock that moves just by the sleeps themselves, so the table can state exact times and the test
 * takes hardly any.
 */
#include "desktop/screenshots.h"
#include "support/pretended_desktop.h"
#include "support/pretended_screen.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace zizo {
namespace {

// Time passes only while somebody sleeps.
class SleepersClock : public Clock {
public:
    std::chrono::system_clock::time_point now() const override { return {}; }
    std::chrono::steady_clock::time_point steady_now() const override {
        return std::chrono::steady_clock::time_point(slept);
    }
    // The time passes even when a stop has been requested; the result tells the sleeper whether to
    // go on.
    bool sleep(Milliseconds duration, std::stop_token stop) override {
        slept += duration;
        return !stop.stop_requested();
    }
    Milliseconds slept{0};
};

constexpr std::uint32_t black = 0, white = 0xffffff;

// One row of the table: what the screen shows, how long it may take to settle, and what is
// expected of the capture.
struct Settling {
    const char* what;
    // One colour for each look. The last one stays for further looks, and nullopt means that the
    // screen gives no picture.
    std::vector<std::optional<std::uint32_t>> colours;
    Milliseconds settle;
    std::size_t looks;
    Milliseconds slept;
    bool has_picture;
    bool awaits_white = false; // as the effect of what was done
};

TEST(Screenshots, wait_until_the_screen_has_come_to_rest) {
    const std::vector<std::optional<std::uint32_t>> flicker = {
        black, white, black, white, black, white, black, white, black, white, black, white, black, white};
    // The first look comes after 150 ms and each further one 180 ms later. Two equal looks end the
    // waiting: 150 + 180 = 330. The film never rests and gets 8 looks, 150 + 7 * 180 = 1410, as a
    // ninth at 1590 would exceed 1500. With a late effect, equal black pictures don't count: white
    // comes at the fourth look and is confirmed by the fifth, at 150 + 4 * 180 = 870.
    for (const auto& expected : {
             Settling{"at rest", {white}, 1500ms, 2, 330ms, true},
             Settling{"a window opens", {black, black + 0x404040, white}, 1500ms, 4, 690ms, true},
             Settling{"a film", flicker, 1500ms, 8, 1410ms, true},
             Settling{"no time to settle", flicker, 150ms, 1, 150ms, true},
             Settling{"at once", flicker, 0ms, 1, 0ms, true},
             Settling{"no screen", {std::nullopt}, 1500ms, 1, 150ms, false},
             Settling{"the screen leaves", {black, std::nullopt}, 1500ms, 2, 330ms, false},
             Settling{"a late effect", {black, black, black, white}, 1500ms, 5, 870ms, true, true},
             Settling{"no effect", {black}, 1500ms, 8, 1410ms, true, true},
         }) {
        PretendedScreen screen(expected.colours);
        PretendedWindows windows;
        ScreenCapture capture(screen, windows);
        SleepersClock clock;
        // Stays empty in most rows, and then rest alone decides.
        std::function<bool(const Screenshot&)> shows_effect;
        if (expected.awaits_white)
            shows_effect = [](const Screenshot& now) { return is_light(now.picture->pixels); };
        const auto picture = capture_after_settle(capture, expected.settle, {}, clock, shows_effect);
        EXPECT_EQ(picture ? std::optional(picture->shows) : std::nullopt,
                  expected.has_picture ? std::optional(Rect{-640, 0, 640, 480}) : std::nullopt)
            << expected.what;
        EXPECT_EQ(screen.looks, expected.looks) << expected.what;
        EXPECT_EQ(clock.slept, expected.slept) << expected.what;
    }
}

TEST(Screenshots, end_with_the_run) {
    PretendedScreen screen({white});
    PretendedWindows windows;
    ScreenCapture capture(screen, windows);
    std::stop_source run;
    // The stop comes before the capture begins, so there is no picture although the screen has one
    // to give.
    run.request_stop();
    EXPECT_FALSE(capture_after_settle(capture, 4000ms, run.get_token()));
}

TEST(Screenshots, carry_the_models_coordinates) {
    // A screenshot that shows no area yet can't give a coordinate a meaning.
    Screenshot last;
    EXPECT_EQ(map_normalized_point(500, 500, last).error().sentence,
              "no screenshot has been captured yet - call capture_screen first so coordinates have something "
              "to map to");
    // The model counts from 0 to 1000 across the picture, so 500 is half the height: 100 + 540 =
    // 640. The monitor lies left of the main one, hence the negative x.
    last.shows = Rect{-1920, 100, 1920, 1080};
    EXPECT_EQ(map_normalized_point(0, 500, last).value(), (Point{-1920, 640}));
    EXPECT_EQ(map_normalized_point({}, 500, last).error().sentence, "requires numeric x and y");
}

TEST(Screenshots, of_the_user_go_along_as_png_or_jpeg) {
    EXPECT_EQ(data_url_to_inline_data("data:image/jpeg;base64,AAAA"),
              Json({{"inlineData", {{"mimeType", "image/jpeg"}, {"data", "AAAA"}}}}));
    // A picture without data is still accepted, as long as the head is complete.
    EXPECT_EQ(data_url_to_inline_data("data:image/png;base64,"),
              Json({{"inlineData", {{"mimeType", "image/png"}, {"data", ""}}}}));
    // Another type, a missing base64 mark and a missing comma are each refused.
    for (const char* other : {"data:image/gif;base64,AAAA", "data:image/jpeg,AAAA", "data:image/png", ""})
        EXPECT_FALSE(data_url_to_inline_data(other)) << other;
}

} // namespace
} // namespace zizo
