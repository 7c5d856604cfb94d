#pragma once

#include "agent/run/entry.h"
#include "chat/turn.h"

#include <stop_token>

namespace zizo {

std::string status_in_history(RunEnd::Kind kind);

// A run that a page asks for: the answer goes into the user's history and into the open conversation.
Result<ChatReply> agent_run(const RunServices& services, OpenConversation& open,
                            const OpenConversation::Turn& turn, AgentRunRequest request,
                            std::stop_token stop);

// How such a run is filed and answered, whoever has carried it out.
ChatReply answer_of_run(const RunServices& services, OpenConversation& open,
                        const OpenConversation::Turn& turn, const std::string& task, RunEnd end);
std::unexpected<Failure> failure_of_run(const RunServices& services, OpenConversation& open,
                                        const OpenConversation::Turn& turn, const std::string& source,
                                        const std::string& task, RunEnd end);

} // namespace zizo
