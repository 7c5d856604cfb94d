#include "chat/turn.h"

#include "chat/history_writer.h"

namespace zizo {

Result<ChatReply> send_chat(HistoryWriter& history, OpenConversation& open,
                            const OpenConversation::Turn& turn, const ChatMessage& message,
                            std::stop_token stop) {
    ChatReply reply = TRY(history.ask_backend(turn,
                                              {.user_text = message.text,
                                               .image_data_url = message.image_data_url,
                                               .web_search_needed = message.web_search},
                                              std::move(stop)));
    if (reply.conversation_id) open.go_on_in(turn, *reply.conversation_id);
    return reply;
}

} // namespace zizo
