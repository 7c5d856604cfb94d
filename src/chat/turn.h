#pragma once

#include "base/result.h"
#include "chat/open_conversation.h"

#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

class HistoryWriter; // chat/history_writer.h

// The answer to whatever a page asks the model.
struct ChatReply {
    std::string text;
    std::optional<std::string> conversation_id{}; // where the turn is filed

    FIELDS(ChatReply, text, conversation_id)
};

struct ChatMessage {
    std::string text;
    std::optional<std::string> image_data_url{};
    bool web_search = false;
};

// One turn of a conversation with the backend's model, which keeps what was said. Where it is filed is the
// open conversation afterwards.
Result<ChatReply> send_chat(HistoryWriter& history, OpenConversation& open,
                            const OpenConversation::Turn& turn, const ChatMessage& message,
                            std::stop_token stop);

} // namespace zizo
