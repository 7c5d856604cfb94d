#include "agent/live/video.h"

#include "desktop/agent_window.h"
#include "desktop/screenshots.h"

namespace zizo {

namespace {

constexpr std::int32_t longest_side = 1024;
constexpr int quality = 60;

} // namespace

std::optional<std::string> LiveVideo::frame_if_due() {
    const auto screen = run_.services.capture.capture_cursor_screen();
    if (!screen) return std::nullopt;
    const Pixels pixels = fit_longest_side(screen->pixels, longest_side);
    const bool is_fresh = last_ && run_.services.clock.steady_now() - last_time_ < 8s;
    if (is_fresh && !screen_changed(*last_, signature_of(pixels))) return std::nullopt;
    return frame_of(pixels, {screen->shows});
}

std::optional<std::string> LiveVideo::frame_after_settle(Milliseconds settle) {
    LastScreenshotRect shown;
    const auto picture =
        capture_after_settle(run_.services.capture, settle, shown, run_.stop, run_.services.clock);
    return picture ? frame_of(picture->pixels, shown) : std::nullopt;
}

std::optional<std::string> LiveVideo::frame_of(const Pixels& pixels, LastScreenshotRect shown) {
    auto picture = jpeg_picture(pixels, longest_side, quality);
    if (!picture) return std::nullopt;
    run_.desktop.screenshot = shown;
    run_.desktop.pictured_windows = AgentWindow(run_.services.windows, run_.desktop).windows_in_sight();
    last_ = picture->signature;
    last_time_ = run_.services.clock.steady_now();
    return std::move(picture->jpeg);
}

} // namespace zizo
