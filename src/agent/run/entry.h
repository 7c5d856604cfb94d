#pragma once

#include "agent/run/drive.h"

#include <memory>
#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

struct AgentRunRequest {
    std::string source; // the run's id
    UserSession user;   // who asks; it ends when he leaves
    std::string task;
    std::optional<std::string> conversation_id{}; // whose latest messages the model is shown
    std::optional<std::string> image_data_url{};  // what the user attached
    WindowId target_window = 0;                   // what the task is about, when it names one
    Point point{};                                // where the user was
    bool autonomous = true;
    bool resumes =
        false; // the user has pressed "Continue": with what was interrupted, if that is still known
    // Who starts the run in another thread registers it first: a stop may come before that thread has begun.
    std::shared_ptr<ActiveRun> registration{};
};

// One run from the user's sentence to its answer, in the calling thread. A task like "continue" takes up
// what was interrupted under the same id.
RunEnd run_agent_task(const RunServices& services, AgentRunRequest request, std::stop_token stop);

} // namespace zizo
