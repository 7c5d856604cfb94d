#pragma once

#include "platform/screen.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <vector>

namespace zizo {

// Two monitors, the pointer on the left one. Each look shows the next colour, the last one for ever. No
// colour: it can't be pictured.
class PretendedScreen : public Screen {
public:
    explicit PretendedScreen(std::vector<std::optional<std::uint32_t>> colours = {0xffffff})
        : colours(std::move(colours)) {}

    std::vector<Monitor> monitors() override {
        return {{"left", {-640, 0, 640, 480}, false}, {"main", {0, 0, 800, 600}, true}};
    }
    Point pointer() override { return {-10, 20}; }
    Result<ScreenPicture> picture_of(Rect area, OurWindows) override {
        const auto colour = colours[std::min(looks++, colours.size() - 1)];
        if (!colour) return fail("no picture");
        Pixels pixels({area.width, area.height});
        std::fill_n(pixels.row(0), pixels.count(), *colour);
        return ScreenPicture{pixels, area};
    }
    Result<ScreenPicture> picture_of(WindowId) override { return fail("window is gone"); }

    std::atomic<std::size_t> looks = 0;
    std::vector<std::optional<std::uint32_t>> colours;
};

} // namespace zizo
