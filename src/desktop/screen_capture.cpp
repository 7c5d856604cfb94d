#include "desktop/screen_capture.h"

#include "base/clock.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace zizo {

namespace {

constexpr std::int32_t longest_side_for_questions = 1600;

// Some programs draw past the window system; what it has of them is black.
bool is_blank(const Pixels& pixels) {
    const auto near_black = std::count_if(pixels.row(0), pixels.row(0) + pixels.count(),
                                          [](std::uint32_t pixel) { return (pixel & 0xf8f8f8) == 0; });
    return std::size_t(near_black) * 100 / pixels.count() >= 99;
}

std::unexpected<Failure> failed(std::string_view what, Failure failure) {
    failure.sentence = fmt::format("Failed to capture {}: {}", what, failure.sentence);
    return std::unexpected(std::move(failure));
}

double luminance(std::uint32_t pixel) {
    // Of a part of the colour as light, not as the screen's number for it.
    const auto light = [pixel](int shift) {
        const double part = double(pixel >> shift & 255) / 255;
        return part <= 0.03928 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * light(16) + 0.7152 * light(8) + 0.0722 * light(0);
}

std::int32_t saturated(std::int64_t number) {
    using Limits = std::numeric_limits<std::int32_t>;
    return std::int32_t(std::clamp<std::int64_t>(number, Limits::min(), Limits::max()));
}

} // namespace

const SeenWindow* Screenshot::window_at(Point place) const {
    const auto found = std::ranges::find_if(windows, [&](const SeenWindow& each) {
        return only_one != 0 ? each.id == only_one : each.place.contains(place);
    });
    return found == windows.end() ? nullptr : &*found;
}

Result<Screenshot> ScreenCapture::capture_screen() { return screenshot_of(TRY(capture_cursor_screen())); }

Result<Screenshot> ScreenCapture::screenshot_of(const ScreenPicture& picture, WindowId only_one) {
    Screenshot screenshot{.shows = picture.shows,
                          .only_one = only_one,
                          .windows = windows_in_sight(windows_),
                          .taken = system_clock().steady_now()};
    screenshot.picture =
        std::make_shared<const Picture>(TRY(jpeg_picture(picture.pixels, longest_side_, quality_)));
    return screenshot;
}

ScreenCapture ScreenCapture::for_film() const {
    ScreenCapture smaller = *this;
    smaller.longest_side_ = 1024;
    smaller.quality_ = 60;
    return smaller;
}

Result<ScreenPicture> ScreenCapture::capture_area(Rect area) {
    const Point centre{saturated(std::int64_t{area.x} + area.width / 2),
                       saturated(std::int64_t{area.y} + area.height / 2)};
    const auto monitor = TRY(monitor_at(centre));
    const auto left = std::clamp<std::int64_t>(area.x, monitor.x, monitor.right());
    const auto top = std::clamp<std::int64_t>(area.y, monitor.y, monitor.bottom());
    const auto right = std::min(monitor.right(), left + area.width);
    const auto bottom = std::min(monitor.bottom(), top + area.height);
    auto picture = screen_.picture_of(
        Rect{std::int32_t(left), std::int32_t(top), std::int32_t(right - left), std::int32_t(bottom - top)});
    if (!picture) return failed("region", std::move(picture).error());
    return picture;
}

Result<ScreenPicture> ScreenCapture::capture_cursor_screen() {
    auto picture = screen_.picture_of(TRY(monitor_at(screen_.pointer())));
    if (!picture) return failed("screen", std::move(picture).error());
    return picture;
}

Result<ScreenPicture> ScreenCapture::capture_window(WindowId window) {
    auto picture = TRY(screen_.picture_of(window));
    if (is_blank(picture.pixels)) return fail("blank render");
    return picture;
}

Result<std::string> ScreenCapture::capture_area_png(Rect area) {
    return png_data_url(TRY(capture_area(area)).pixels);
}

Result<std::string> ScreenCapture::capture_cursor_screen_png() {
    return png_data_url(TRY(capture_cursor_screen()).pixels);
}

Result<std::string> ScreenCapture::capture_target_png(WindowId window, Point point, std::uint32_t radius) {
    const auto under_point = windows_.at(point);
    const auto area_of = [&](WindowId one) -> Result<ScreenPicture> {
        const auto rect = windows_.rect(one);
        if (!rect) return fail("no window rect");
        return capture_area(*rect);
    };
    Result<ScreenPicture> picture = fail("no window");
    if (window != 0) picture = capture_window(window);
    // In its place is another program's.
    if (!picture && picture.error().kind == FailureKind::unreachable)
        return fail("The window you pointed at is not visible now: it is minimized or on another workspace.",
                    FailureKind::unreachable);
    if (!picture && window != 0) picture = area_of(window);
    if (!picture && under_point != 0 && !windows_.describe(under_point).ours)
        picture = capture_window(under_point);
    if (!picture && under_point != 0) picture = area_of(under_point);
    if (!picture) return capture_area_png(area_around(point, radius));
    return png_data_url(fit_longest_side(picture->pixels, longest_side_for_questions));
}

Result<CursorCapture> ScreenCapture::capture_at_cursor(std::optional<std::uint32_t> radius) {
    const auto cursor = screen_.pointer();
    auto context = cursor_context_at(windows_, cursor);
    return CursorCapture{TRY(capture_target_png(0, cursor, radius.value_or(200))), std::move(context)};
}

void ScreenCapture::tell_surface_theme(Events& events, Rect area) {
    const auto picture = capture_area({area.x, area.y, std::max(area.width, 1), std::max(area.height, 1)});
    if (picture) events.emit_to("overlay", "surface-theme", is_light(picture->pixels));
}

Result<Rect> ScreenCapture::monitor_at(Point point) {
    const auto monitor = zizo::monitor_at(screen_.monitors(), point);
    if (!monitor) return fail("No screens found");
    return monitor->bounds;
}

Rect area_around(Point centre, std::uint32_t radius) {
    const auto side = saturated(2 * std::int64_t{radius});
    return {saturated(std::int64_t{centre.x} - radius), saturated(std::int64_t{centre.y} - radius), side,
            side};
}

bool is_light(const Pixels& pixels) {
    constexpr std::int32_t samples_a_side = 20;
    constexpr float lightest_dark = 0.58f;
    const auto [width, height] = pixels.size();
    const auto step_right = std::max(1, width / samples_a_side),
               step_down = std::max(1, height / samples_a_side);
    double sum = 0;
    int count = 0;
    for (std::int32_t x = 0; x < width; x += step_right)
        for (std::int32_t y = 0; y < height; y += step_down, ++count)
            sum += luminance(pixels.row(y)[x]);
    return float(sum / count) >= lightest_dark;
}

} // namespace zizo
