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

void file_agent_run(BackendClient& client, const UserSession& user, const AgentLogRequest& run,
                    const TellPlace& tell, std::stop_token stop) {
    const auto conversation = backend_log_agent_run(user, run, stop);
    if (tell) tell(conversation ? std::optional(*conversation) : std::nullopt);
    if (conversation || user.is_signed_in()) return;
    if (const auto back = client.wait_for_user(user.user_id(), stop))
        (void)backend_log_agent_run(*back, run, stop);
}

void log_act_run_task(BackendClient& client, Workers& workers, UserSession user, AgentLogRequest run,
                      TellPlace tell) {
    workers.run([&client, user = std::move(user), run = std::move(run), tell = std::move(tell)](
                    std::stop_token stop) { file_agent_run(client, user, run, tell, std::move(stop)); });
}

} // namespace zizo
