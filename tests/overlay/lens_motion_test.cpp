/*
 * Checks where the Lens is placed, when the pointer counts as resting and how the pill follows it.
 * Placement works on pixel rectangles and takes the monitor into account, including one with
 * negative coordinates. PointerRest and PillGlide keep state between calls, so their tests feed
 * them a sequence of pointer places and look at what comes out step by step.
 */
#include "overlay/lens_motion.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

constexpr Rect monitor{0, 0, 1920, 1080}, left_monitor{-1280, 56, 1280, 1024};

TEST(ThePlaceOfTheLens, IsBesideThePointerOnItsMonitor) {
    struct Case {
        Point pointer;
        Size size;
        std::optional<Rect> monitor;
        Point place;
    };
    // The place is 12 right of and 16 below the pointer while 8 pixels stay free at the edges:
    // 1712 + 200 = 1912 just fits into 1920. One pixel further it flips to 1701 - 16 - 200 = 1485
    // and 1001 - 22 - 56 = 923. Where flipping leaves the monitor too, it is held at the near edge
    // plus 8.
    const Case cases[] = {
        {{0, 0}, {200, 56}, monitor, {12, 16}},
        {{1700, 1000}, {200, 56}, monitor, {1712, 1016}},
        {{1701, 1001}, {200, 56}, monitor, {1485, 923}},
        {{1910, 1070}, {200, 56}, monitor, {1694, 992}},
        {{-1, 1079}, {200, 56}, left_monitor, {-217, 1001}},
        {{-1280, 500}, {880, 760}, left_monitor, {-1268, 64}},
        {{100, 0}, {380, 64}, Rect{0, 0, 300, 600}, {8, 16}},
        {{5000, 5000}, {200, 56}, std::nullopt, {5012, 5016}},
    };
    for (const Case& each : cases)
        EXPECT_EQ(overlay_position_near_cursor(each.pointer, each.size, each.monitor), each.place)
            << each.pointer.x << ", " << each.pointer.y;

    EXPECT_EQ(overlay_position_within({1910, 100, 420, 360}, monitor, 1), Point(1492, 100));
    // The bottom keeps 48 pixels free times the scale: 1080 - 96 - 720 = 264. The side keeps 8 at
    // either scale: 0 - 8 - 840 = -848.
    EXPECT_EQ(overlay_position_within({-100, 900, 840, 720}, left_monitor, 2), Point(-848, 264));
    EXPECT_EQ(overlay_position_within({50, 50, 4000, 4000}, monitor, 1), Point(8, 8));

    constexpr Rect laptop{0, 0, 1366, 720};
    EXPECT_EQ(overlay_size_within({480, 760}, laptop, 1), Size(480, 664));
    EXPECT_EQ(overlay_position_within({100, 100, 480, 664}, laptop, 1), Point(100, 8));
    // The size is in unscaled units: 720 - 8 - 96 = 616 pixels are left, which is 308 at scale 2.
    EXPECT_EQ(overlay_size_within({480, 760}, laptop, 2), Size(480, 308));
}

// Looks as the Lens does, and tells when the pointer was found resting.
std::vector<int> rests_of(const std::function<Point(int)>& pointer_at, std::vector<int> inputs) {
    const PointerRest::Time start{1h};
    PointerRest rest(pointer_at(0));
    std::vector<int> found;
    // The time advances by what until_next_look asks for, so the test also depends on that answer.
    for (int now = 0; now < 3000; now += int(rest.until_next_look(start + Milliseconds(now)).count())) {
        std::optional<Milliseconds> idle;
        for (const int input : inputs)
            if (input <= now) idle = Milliseconds(now - input);
        if (rest.look(pointer_at(now), idle, start + Milliseconds(now)) == PointerRest::Seen::rested)
            found.push_back(now);
    }
    return found;
}

TEST(ThePointer, RestsOnceWhenItHasStoodStillForTheDwell) {
    using testing::ElementsAre, testing::IsEmpty;
    const auto moved_by = [](int way) { return [way](int now) { return Point{now < 100 ? 0 : way, 0}; }; };
    // The pointer moves at 100 and rests at 550, after 450 ms. A way of 7 counts as a move, one of
    // 6 doesn't.
    EXPECT_THAT(rests_of(moved_by(7), {100}), ElementsAre(550));
    EXPECT_THAT(rests_of(moved_by(6), {100}), IsEmpty());
    EXPECT_THAT(rests_of(moved_by(50), {100, 400}), IsEmpty()) << "the user types there";
    EXPECT_THAT(rests_of(moved_by(50), {}), IsEmpty()) << "we moved it ourselves";
    // The first stand, from 100 to 500, is shorter than 450 ms, so the rest is found only after
    // the second.
    const auto moved_twice = [](int now) { return Point{0, now < 100 ? 0 : now < 500 ? 50 : 100}; };
    EXPECT_THAT(rests_of(moved_twice, {100, 500}), ElementsAre(950));
}

TEST(ThePill, HalvesItsWayAndArrivesExactly) {
    PillGlide glide({0, 116, 54, 54}, 1, {-30, 100});
    std::vector<int> places;
    // The goal is -2 + 12 = 10. Halves are rounded up, as in 5 to 8; rounded down, the last pixel
    // from 9 to 10 would never be covered.
    for (const int x : {-2, -2, -2, -2})
        if (const auto place = glide.step({x, -200}, std::nullopt)) places.push_back(place->x);
    EXPECT_THAT(places, testing::ElementsAre(5, 8, 9, 10));
}

TEST(ThePill, NeverSlidesUnderAPointerThatHasOvertakenIt) {
    for (int way = 120; way < 900; ++way) {
        const Point pointer{100 + way, 100 + way};
        PillGlide glide({112, 116, 54, 54}, 1, {100, 100});
        Point place;
        for (int step = 0; step < 20; ++step) {
            // value() throws if the pill holds still, so it must also move at every step here.
            place = glide.step(pointer, monitor).value();
            ASSERT_FALSE(Rect(place.x, place.y, 54, 54).contains(pointer)) << way;
        }
        EXPECT_EQ(place, Point(pointer.x + 12, pointer.y + 16));
    }
}

TEST(ThePill, WaitsForAPointerThatComesForIt) {
    // An empty step means that the pill stays where it is.
    const auto holds = [](Point from, Point to, double scale = 1) {
        return !PillGlide({100, 100, 54, 54}, scale, from).step(to, monitor);
    };
    EXPECT_TRUE(holds({70, 127}, {77, 127}));
    EXPECT_TRUE(holds({130, 130}, {150, 150})) << "on it";
    EXPECT_FALSE(holds({80, 127}, {77, 127})) << "going away";
    EXPECT_FALSE(holds({50, 127}, {60, 127})) << "still far";
    // The pointer is 40 pixels from the pill, too far at scale 1 but near enough at 1.5, so the
    // reach grows with the scale.
    EXPECT_TRUE(holds({50, 127}, {60, 127}, 1.5));
}

} // namespace
} // namespace zizo
