#include "backend/chat.h"

#include "backend/failure_texts.h"
#include "base/text.h"

#include <cstdlib>

namespace zizo {

std::string chat_model_name() {
    const char* wanted = std::getenv("PELKO_AI_GEMINI_MODEL");
    return wanted && is_valid_utf8(wanted) && !is_blank(wanted) ? wanted : "gemini-flash-latest";
}

Result<ChatResponse> backend_chat(const UserSession& user, const ChatRequest& request, std::stop_token stop) {
    Json body = to_json_value(request);
    body["app"] = "desktop";
    const HttpResponse response = TRY(user.send(
        {.path = "/api/chat",
         .body = std::move(body),
         .signed_out = "Not signed in - open the Zuze Vuvurar window (tray icon) and sign in first.",
         .expired = "Session expired - please sign in again."},
        stop));
    TRY(check_success(response, "Chat failed", Reason::told));
    return read_reply_as<ChatResponse>(response, "Failed to parse chat response: ");
}

} // namespace zizo
