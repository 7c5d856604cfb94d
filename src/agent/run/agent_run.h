#pragma once

#include "agent/run/entry.h"
#include "chat/turn.h"

#include <stop_token>

namespace zizo {

// "/live open my inbox"
bool asks_for_live_session(std::string_view task);

// A run that a page asks for: the answer goes into the user's history and into the open conversation.
Result<ChatReply> agent_run(const RunServices& services, OpenConversation& open,
                            const OpenConversation::Turn& turn, AgentRunRequest request,
                            std::stop_token stop);

} // namespace zizo
