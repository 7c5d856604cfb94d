#pragma once

#include "agent/live/live_run.h"
#include "backend/agent_model.h"

namespace zizo {

struct LiveEnd {
    enum class Kind {
        finished, // the text is the answer
        stopped,
        dropped, // another connection can go on
        refused, // the server did not take the setup
        failed,
    };
    Kind kind;
    std::string text{};
};

// One connection to the realtime model, from its setup to its end: it is sent the screen and the microphone,
// and speaks and calls tools.
LiveEnd live_session(LiveRun& run, const LiveToken& token, const Json& tools);

} // namespace zizo
