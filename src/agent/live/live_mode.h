#pragma once

#include "agent/run/agent_run.h"
#include "platform/audio.h"

namespace zizo {

struct LiveServices {
    const RunServices& run;
    Audio& audio;
};

struct LiveTask {
    std::string text;
    bool voice = false; // the model speaks and listens
};
// "/live open my inbox", "/live voice …". None: the task asks for no live session.
std::optional<LiveTask> live_task_in(std::string_view task);

// In place of run_agent_task(): a run with a realtime model that watches the screen, in the calling thread.
// Of the request it takes the id and the registration. A connection that drops is taken up again.
RunEnd live_mode_run(const LiveServices& services, AgentRunRequest request, const LiveTask& task,
                     std::stop_token stop);
// The same for a page, in place of agent_run().
Result<ChatReply> agent_run_live(const LiveServices& services, OpenConversation& open,
                                 const OpenConversation::Turn& turn, AgentRunRequest request,
                                 const LiveTask& task, std::stop_token stop);

} // namespace zizo
