#pragma once

#include "agent/live/live_run.h"
#include "agent/live/protocol.h"

#include <span>

namespace zizo {

// Whether the model is asked to wait for each result. Not every server knows that.
enum class LiveDialect { blocking, compatible };

// The few tools of a model that watches the screen as a video, and task_done.
Json live_tool_declarations(const ToolSet& tools, LiveDialect dialect, bool browser_linked);

struct LiveAnswers {
    Json responses = Json::array();       // one for each call
    std::optional<Milliseconds> settle{}; // the screen may have changed, and has so long to come to rest
};
// The calls of one message, one after the other.
LiveAnswers live_tool_batch(LiveRun& run, std::span<const LiveCall> calls);

} // namespace zizo
