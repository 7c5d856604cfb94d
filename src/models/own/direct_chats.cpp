#include "models/own/direct_chats.h"

#include "base/text.h"

namespace zizo {

std::move_only_function<Result<ResearchSummary>(std::stop_token)>
DirectChats::research_chat(const std::string& id, const std::vector<ChatMsg>& messages,
                           const std::optional<std::string>& system, std::optional<bool> thinking) {
    return under_way_.begin(id, [=, this](std::stop_token stop) {
        return answer(id, messages, system.value_or(""), thinking, std::move(stop));
    });
}

void DirectChats::research_cancel(const std::string& id) { under_way_.cancel(id); }

Result<ResearchSummary> DirectChats::answer(const std::string& id, std::span<const ChatMsg> messages,
                                            std::string_view system, std::optional<bool> thinking,
                                            std::stop_token stop) {
    const auto tell = [&](std::string kind, std::string_view text) {
        events_.emit_json_and_wait("research-delta",
                                   write_record(ResearchDelta{id, std::move(kind), std::string(text)}));
    };
    const ResearchConfig config = TRY(model_.my_ai_ensure_running(std::bind_front(tell, "status"), stop));
    const bool thinks = thinking.value_or(config.thinking);
    MyAiRequest request{research_chat_messages(messages, is_blank(system) ? config.system_prompt : system),
                        thinks};
    request.on_piece = [&](CompletionPiece kind, std::string_view piece) {
        // Thousands may have come at once.
        if (!stop.stop_requested()) tell(kind == CompletionPiece::reasoning ? "reasoning" : "content", piece);
    };
    auto asked = model_.ask(config, std::move(request), stop);
    if (!asked && has_server_gone(asked.error())) model_.note_asleep(config.last_url);
    const MyAiChatResult result = TRY(std::move(asked));
    if (stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
    return ResearchSummary{result.seconds, result.completion_tokens, result.reasoning_characters, thinks,
                           result.is_cut_off};
}

} // namespace zizo
