#pragma once

#include "agent/live/live_run.h"
#include "desktop/agent_window.h"

namespace zizo {

// The frames of one connection: JPEGs of the monitor under the mouse pointer. Each that is given becomes what
// the model's coordinates mean. None also when the screen cannot be pictured.
class LiveVideo {
public:
    explicit LiveVideo(LiveRun& run) : run_(run) {}

    std::optional<std::string> frame_if_due(); // the screen has changed, or the last one has grown old
    std::optional<std::string> frame_after_settle(Milliseconds settle);

private:
    std::string given(const Screenshot& frame, AgentWindow::Comes comes);

    LiveRun& run_;
    ScreenCapture capture_ = run_.services.capture.for_film();
    std::optional<std::chrono::steady_clock::time_point> last_time_;
};

} // namespace zizo
