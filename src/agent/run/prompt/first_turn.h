#pragma once

#include "agent/run/entry.h"

#include <stop_token>
#include <string>
#include <string_view>

namespace zizo {

// What was said last in the conversation, also to tasks that the history doesn't have yet.
struct RecentConversation {
    std::string text;
    std::vector<std::string> answers{}; // that stand in it at length, the newest first
};
RecentConversation recent_conversation(const RunServices& services, const AgentRunRequest& request,
                                       const std::stop_token& stop);

// Fills in what the model sees before its first step: its instructions and tools, where the user is, what is
// known of the project, the task, and pictures. `resume_note` tells of an interrupted attempt. Nothing here
// can fail; a source that doesn't answer is left out.
void prepare_first_turn(const RunServices& services, const AgentRunRequest& request,
                        std::string_view resume_note, const std::vector<std::string>& mcp_servers,
                        DriveRunInput& run);

} // namespace zizo
