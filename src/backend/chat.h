#pragma once

#include "backend/user_session.h"

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

namespace zizo {

std::string chat_model_name(); // of the backend's model, for every request that wants it

struct ChatTurn {
    std::string role, content;

    FIELDS(ChatTurn, role, content)
};

struct ChatRequest {
    std::string user_text;
    std::optional<std::string> model{}; // chat_model_name()
    std::optional<std::string> image_data_url{};
    bool web_search_needed = false;
    std::optional<std::string> conversation_id{}; // the backend knows what was said in it
    std::vector<ChatTurn> messages{};

    static constexpr auto fields() {
        return record(field("userText", &ChatRequest::user_text),
                      field("model", &ChatRequest::model).left_out(),
                      field("imageDataUrl", &ChatRequest::image_data_url).left_out(),
                      field("webSearchNeeded", &ChatRequest::web_search_needed),
                      field("conversationId", &ChatRequest::conversation_id).left_out(),
                      field("messages", &ChatRequest::messages));
    }
};

struct ChatResponse {
    bool success = false;
    std::optional<std::string> text, conversation_id;

    static constexpr auto fields() {
        return record(field("success", &ChatResponse::success), field("text", &ChatResponse::text),
                      field("conversationId", &ChatResponse::conversation_id));
    }
};

Result<ChatResponse> backend_chat(const UserSession& user, const ChatRequest& request, std::stop_token stop);

} // namespace zizo
