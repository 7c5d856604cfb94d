#include "chat/turn.h"

#include "backend/chat.h"

namespace zizo {

Result<ChatReply> send_chat(BackendClient& client, OpenConversation& open, const OpenConversation::Turn& turn,
                            const ChatMessage& message, std::stop_token stop) {
    const ChatResponse reply = TRY(backend_chat(client,
                                                {.user_text = message.text,
                                                 .model = chat_model_name(),
                                                 .image_data_url = message.image_data_url,
                                                 .web_search_needed = message.web_search,
                                                 .conversation_id = turn.conversation},
                                                stop));
    if (reply.conversation_id) open.set_conversation_id(reply.conversation_id);
    return ChatReply{reply.text.value_or(""), reply.conversation_id};
}

void log_act_run_task(BackendClient& client, Workers& workers, AgentLogRequest run) {
    workers.run([&client, run = std::move(run)](std::stop_token stop) {
        (void)backend_log_agent_run(client, run, stop);
    });
}

} // namespace zizo
