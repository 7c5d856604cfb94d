#pragma once

#include "backend/backend_client.h"
#include "backend/history.h"
#include "base/workers.h"
#include "chat/open_conversation.h"

#include <functional>
#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

// The answer to whatever a page asks the model.
struct ChatReply {
    std::string text;
    std::optional<std::string> conversation_id{}; // where the turn was filed
    std::optional<std::string> filing{}; // under way: the event "run-filed" names it, and tells where

    static constexpr auto fields() {
        return record(field("text", &ChatReply::text), field("conversation_id", &ChatReply::conversation_id),
                      field("filing", &ChatReply::filing).left_out());
    }
};

struct ChatMessage {
    std::string text;
    std::optional<std::string> image_data_url{};
    bool web_search = false;
};

// One turn of a conversation with the backend's model, which keeps what was said. Where it is filed is the
// open conversation afterwards.
Result<ChatReply> send_chat(OpenConversation& open, const OpenConversation::Turn& turn,
                            const ChatMessage& message, std::stop_token stop);

// Files an agent's run in the history of the user who had it done, and tells in which conversation; none: not
// now. If he is not signed in any more, it is filed when he is.
using TellPlace = std::function<void(const std::optional<std::string>& conversation)>;
void file_agent_run(BackendClient& client, const UserSession& user, const AgentLogRequest& run,
                    const TellPlace& tell, std::stop_token stop);
// Nobody waits for it.
void log_act_run_task(BackendClient& client, Workers& workers, UserSession user, AgentLogRequest run,
                      TellPlace tell = {});

} // namespace zizo
