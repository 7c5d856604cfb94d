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
    if (reply.conversation_id) open.go_on_in(turn, *reply.conversation_id);
    return ChatReply{reply.text.value_or(""), reply.conversation_id};
}

void file_agent_run(BackendClient& client, const AgentLogRequest& run, const TellPlace& tell,
                    std::stop_token stop) {
    auto conversation = backend_log_agent_run(client, run, stop);
    if (tell) tell(conversation ? std::optional(*conversation) : std::nullopt);
    while (!conversation) {
        const auto user = client.current_user();
        const bool has_left = !run.user.empty() && (!user || user->id != run.user);
        if (!has_left || !client.wait_for_user(run.user, stop)) return;
        conversation = backend_log_agent_run(client, run, stop);
    }
}

void log_act_run_task(BackendClient& client, Workers& workers, AgentLogRequest run, TellPlace tell) {
    workers.run([&client, run = std::move(run), tell = std::move(tell)](std::stop_token stop) {
        file_agent_run(client, run, tell, std::move(stop));
    });
}

} // namespace zizo
