#pragma once

#include "agent/run/entry.h"
#include "meeting/meeting_record.h"

namespace zizo {

constexpr std::string_view copilot_run_id = "copilot";

struct CopilotTask {
    UserSession user;
    std::string task; // blank: find and fix what just broke in the demo
    std::string project{};
    Point point{}; // where the user works
    std::shared_ptr<ActiveRun> registration{};
};

// Hands the agent a task in the middle of a call, with what was just said.
Result<RunEnd> copilot_agent_run(const RunServices& services, const MeetingRecord& call, CopilotTask task,
                                 std::stop_token stop);

} // namespace zizo
