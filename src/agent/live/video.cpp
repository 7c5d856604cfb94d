/*
 * Picks the screen pictures that go to the model and notes each one as it is given. Both public
 * methods end in given(), and the time it sets is what the next frame_if_due() measures from.
 */
#include "agent/live/video.h"

#include "desktop/screenshots.h"

namespace zizo {

std::optional<std::string> LiveVideo::frame_if_due() {
    const auto frame = capture_.capture_screen();
    if (!frame) return std::nullopt;
    // The first frame is never fresh, so it goes out without a comparison. After 3 s an unchanged
    // screen gives nothing; after 8 s it is given again.
    const bool is_fresh = last_time_ && run_.services.clock.steady_now() - *last_time_ < 8s;
    if (is_fresh && !screen_changed(run_.desktop.picture.picture->signature, frame->picture->signature))
        return std::nullopt;
    return given(*frame, AgentWindow::Comes::in_between);
}

std::optional<std::string> LiveVideo::frame_after_settle(Milliseconds settle) {
    const auto frame = capture_after_settle(capture_, settle, run_.stop, run_.services.clock);
    return frame ? std::optional(given(*frame, AgentWindow::Comes::as_result)) : std::nullopt;
}

std::string LiveVideo::given(const Screenshot& frame, AgentWindow::Comes comes) {
    AgentWindow(run_.services.windows, run_.desktop).note_picture(frame, comes);
    last_time_ = run_.services.clock.steady_now();
    return frame.picture->jpeg;
}

} // namespace zizo
