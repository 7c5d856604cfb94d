/*
 * Tells the reply to a request from other JSON-RPC messages, and builds the answer to what a
 * server asks itself.
 */
#include "agent/mcp/transport.h"

namespace zizo {

// The request needs an integer id, as two missing ones would compare equal.
bool is_mcp_reply_to(const Json& message, const Json& request) {
    return !member(message, "method") && integer_member(message, "id") == integer_member(request, "id");
}

std::optional<Json> answer_to_mcp_server(const Json& message) {
    constexpr int method_not_found = -32601;
    const auto method = text_member(message, "method");
    const Json* id = member(message, "id");
    // Notifications have no id and replies no method; neither is answered.
    if (!method || !id) return std::nullopt;
    Json answer = {{"jsonrpc", "2.0"}, {"id", *id}};
    if (method == "ping")
        answer["result"] = Json::object();
    else
        answer["error"] = {{"code", method_not_found}, {"message", "Method not found"}};
    return answer;
}

} // namespace zizo
