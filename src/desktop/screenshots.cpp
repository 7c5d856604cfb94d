#include "desktop/screenshots.h"

#include "base/encoding.h"

#include <algorithm>
#include <cmath>

namespace zizo {

namespace {

Json inline_part(std::string_view media_type, std::string base64) {
    return {{"inlineData", {{"mimeType", media_type}, {"data", std::move(base64)}}}};
}

} // namespace

Result<Point> map_normalized_point(std::optional<double> x, std::optional<double> y, const Screenshot& last) {
    if (!x || !y) return fail("requires numeric x and y");
    if (last.shows.empty())
        return fail("no screenshot has been captured yet",
                    "- call capture_screen first so coordinates have something to map to");
    const auto along = [](std::int32_t start, std::int32_t length, double position) {
        return start + std::int32_t(std::round(length * (std::clamp(position, 0.0, 1000.0) / 1000)));
    };
    return Point{along(last.shows.x, last.shows.width, *x), along(last.shows.y, last.shows.height, *y)};
}

std::optional<Screenshot> capture_after_settle(ScreenCapture& capture, Milliseconds settle,
                                               std::stop_token stop, Clock& clock,
                                               const std::function<bool(const Screenshot&)>& shows_effect) {
    constexpr Milliseconds first_look = 150ms, between_looks = 180ms;
    const auto start = clock.steady_now();
    if (!clock.sleep(std::min(settle, first_look), stop)) return {};
    auto screenshot = capture.capture_screen();
    while (screenshot && clock.steady_now() - start + between_looks < settle) {
        if (!clock.sleep(between_looks, stop)) return {};
        const auto before = std::exchange(screenshot, capture.capture_screen());
        // A window may close before those of a picture are listed, so what the earlier one shows counts.
        if (screenshot && !screen_changed(before->picture->signature, screenshot->picture->signature) &&
            (!shows_effect || shows_effect(*before)))
            break;
    }
    return screenshot ? std::optional(std::move(*screenshot)) : std::nullopt;
}

Json inline_data(const Picture& picture) { return inline_part("image/jpeg", base64_encode(picture.jpeg)); }

std::optional<Json> data_url_to_inline_data(std::string_view data_url) {
    for (std::string_view media_type : {"image/png", "image/jpeg"}) {
        const auto start = "data:" + std::string(media_type) + ";base64,";
        if (data_url.starts_with(start))
            return inline_part(media_type, std::string(data_url.substr(start.size())));
    }
    return {};
}

} // namespace zizo
