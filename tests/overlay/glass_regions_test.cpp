/*
 * Checks how panels given in page units become pixel shapes and how GlassRegions cuts a window to
 * them. It keeps the panels of a window, so they can be applied again when the scale changes.
 */
#include "overlay/glass_regions.h"
#include "support/recorded_shell.h"

#include <gtest/gtest.h>

#include <cmath>

namespace zizo {
namespace {

TEST(APanelOfAPage, BecomesPixels) {
    // The left edge is 10.2 * 1.5 = 15.3, rounded down to 15. The right one is 110.2 * 1.5 =
    // 165.3, rounded up to 166 plus one. The diameter is 2 * 12 * 1.5 = 36.
    const auto panel = panel_of({.x = 10.2, .y = 0, .w = 100, .h = 40, .r = 12}, 1.5);
    EXPECT_EQ(panel.box.x, 15);
    EXPECT_EQ(panel.box.y, 0);
    EXPECT_EQ(panel.box.right(), 167);
    EXPECT_EQ(panel.box.bottom(), 61);
    EXPECT_EQ(panel.corner_diameter, 36);

    EXPECT_EQ(panel_of({.w = 20, .h = 20, .r = 5}, 1.25).corner_diameter, 13);
    // The diameter is capped at the shorter side.
    EXPECT_EQ(panel_of({.w = 30, .h = 20, .r = 500}, 1).corner_diameter, 20);
    EXPECT_EQ(panel_of({.w = 30, .h = 20, .r = -3}, 1).corner_diameter, 0);
    EXPECT_EQ(panel_of({.x = -1e300, .w = 1e300, .h = 20}, 1).box.width, 2147483647);
}

TEST(AFloatingWindow, IsCutToItsPanels) {
    RecordedWindows windows;
    windows.windows["overlay"].scale = 2;
    GlassRegions glass(windows);

    const GlassRect good{.w = 10, .h = 10};
    // The NaN and the half-unit panel are dropped, so applied is false although the good one is
    // set.
    const auto answer =
        glass.glass_set("overlay", true, {{.x = NAN, .w = 5, .h = 5}, {.w = 0.5, .h = 9}, good});
    EXPECT_TRUE(answer.supported && !answer.applied);
    ASSERT_EQ(windows.shapes["overlay"].size(), 1u);
    EXPECT_EQ(windows.shapes["overlay"][0].box.right(), 21);

    windows.windows["overlay"].scale = 1; // on another monitor
    glass.apply_window_overlay_state("overlay");
    EXPECT_EQ(windows.shapes["overlay"][0].box.right(), 11);

    // Of nine panels eight are kept.
    glass.glass_set("overlay", true, std::vector(9, good));
    EXPECT_EQ(windows.shapes["overlay"].size(), 8u);
    glass.glass_set("overlay", false, {good});
    EXPECT_TRUE(windows.shapes["overlay"].empty());

    EXPECT_FALSE(glass.glass_set("main", true, {good}).supported);
    glass.apply_window_overlay_state("main");
    EXPECT_FALSE(windows.shapes.contains("main"));
}

} // namespace
} // namespace zizo
