#include "chat/own_model_turn.h"

#include "backend/written.h"
#include "models/own/direct_chats.h"

namespace zizo {

namespace {

std::vector<ChatMsg> said_before(HistoryWriter& history, const OpenConversation::Turn& turn,
                                 std::stop_token stop) {
    std::vector<ChatMsg> said;
    for (const HistoryMessage& message : history.said_in(turn.user, turn.conversation, 20, std::move(stop)))
        said.push_back({message.role, without_file_contents(message.content)});
    return said;
}

std::string as_text(const ChatMessage& message) {
    std::string text = message.text;
    if (message.image_data_url)
        text += "\n\n[An image was attached, but this model is text-only and cannot see it.]";
    if (message.web_search)
        text +=
            "\n\n[A web search was requested, but this model has no web access in Chat mode - Agent mode can "
            "search the web.]";
    return text;
}

} // namespace

Result<ChatReply> send_chat_to_own_model(OwnModel& model, Events& events, HistoryWriter& history,
                                         OpenConversation& open, const OpenConversation::Turn& turn,
                                         const ChatMessage& message, std::stop_token stop) {
    std::vector<ChatMsg> conversation = said_before(history, turn, stop);
    conversation.push_back({"user", as_text(message)});

    const auto tell = [&](std::string line) {
        events.emit("research-delta", ResearchDelta{"main-chat", "status", std::move(line)});
    };
    const ResearchConfig config = TRY(model.my_ai_ensure_running(tell, stop));
    MyAiRequest request{research_chat_messages(conversation, config.system_prompt), config.thinking};
    const MyAiChatResult said = TRY(model.ask(config, std::move(request), stop));
    std::string answer = strip_think_tags(said.text);
    if (answer.empty()) return fail("The model answered nothing. Please try again.");
    if (said.is_cut_off) answer = with_remark(std::move(answer), cut_off_remark);

    ChatReply reply = history.reply_with(
        open, turn, {.conversation_id = turn.conversation, .task = message.text, .result = answer});
    open.go_on_in(turn, *reply.conversation_id);
    return reply;
}

} // namespace zizo
