#include "chat/turn.h"

#include "backend/chat.h"

namespace zizo {

Result<ChatReply> send_chat(OpenConversation& open, const OpenConversation::Turn& turn,
                            const ChatMessage& message, std::stop_token stop) {
    const ChatResponse reply = TRY(backend_chat(turn.user,
                                                {.user_text = message.text,
                                                 .model = chat_model_name(),
                                                 .image_data_url = message.image_data_url,
                                                 .web_search_needed = message.web_search,
                                                 .conversation_id = turn.conversation},
                                                stop));
    if (reply.conversation_id) open.go_on_in(turn, *reply.conversation_id);
    return ChatReply{reply.text.value_or(""), reply.conversation_id};
}

} // namespace zizo
