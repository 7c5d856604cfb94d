/*
 * Asks the backend for the user's stored conversations, changes them, and files finished agent
 * runs among them. Each call sends one request through the UserSession, checks the status and only
 * then reads the body, and TRY hands the first failure to the caller. Nothing is kept between
 * calls. The one link between them is the caller's: the `now` of one set of changes is the `since`
 * of the next request.
 */
#include "backend/history.h"

#include "backend/failure_texts.h"
#include "base/encoding.h"

#include <fmt/format.h>

namespace zizo {

namespace {

// The reply wraps its list in an object, as in {"conversations": […]}. This type exists only to
// read that, and the caller gets the bare list.
struct ConversationList {
    std::vector<HistoryConversation> conversations;
    FIELDS(ConversationList, conversations)
};

struct MessageList {
    std::vector<HistoryMessage> messages;
    FIELDS(MessageList, messages)
};

// The JSON name is written out because it differs from the member's.
struct LogReply {
    std::string conversation_id;
    static constexpr auto fields() { return record(field("conversationId", &LogReply::conversation_id)); }
};

// A limit of 20 gives "?limit=20", and 0 is sent as "?limit=0". Only a missing limit leaves the
// query out.
std::string limit_query(std::optional<std::uint32_t> limit) {
    return limit ? fmt::format("?limit={}", *limit) : "";
}

// None for an id that would lead out of its segment of the path, to another address.
std::optional<std::string> path_of(const std::string& id) {
    // Percent-encoding takes care of slashes but leaves dots as they are, so "." and ".." would
    // still be resolved as steps in the path. An empty id would address the whole collection,
    // which matters most for DELETE.
    if (id.empty() || id == "." || id == "..") return std::nullopt;
    return "/api/history/conversations/" + percent_encode(id);
}

} // namespace

Result<std::vector<HistoryConversation>>
backend_conversations(const UserSession& user, std::optional<std::uint32_t> limit, std::stop_token stop) {
    const HttpResponse response =
        TRY(user.send({.method = "GET", .path = "/api/history/conversations" + limit_query(limit)}, stop));
    TRY(check_success(response, "Failed to load conversations"));
    return TRY(read_reply_as<ConversationList>(response, "Failed to parse conversations: ")).conversations;
}

Result<std::vector<HistoryMessage>> backend_conversation_messages(const UserSession& user,
                                                                  const std::string& id,
                                                                  std::optional<std::uint32_t> limit,
                                                                  std::stop_token stop) {
    constexpr const char* not_found = "That conversation could not be found - it may have been deleted.";
    const auto path = path_of(id);
    // An id that cannot be put in a path fails with the same text as an unknown one, and no
    // request is sent.
    if (!path) return fail(not_found);
    const HttpResponse response =
        TRY(user.send({.method = "GET", .path = *path + "/messages" + limit_query(limit)}, stop));
    // This stands before check_success so that a 404 gets the more helpful text rather than the
    // general one.
    if (response.status == 404) return refusal(response, not_found);
    TRY(check_success(response, "Failed to load conversation"));
    return TRY(read_reply_as<MessageList>(response, "Failed to parse messages: ")).messages;
}

Result<> backend_delete_conversation(const UserSession& user, const std::string& id, std::stop_token stop) {
    constexpr const char* not_found = "That conversation could not be found - it may already be deleted.";
    const auto path = path_of(id);
    if (!path) return fail(not_found);
    const HttpResponse response = TRY(user.send({.method = "DELETE", .path = *path}, stop));
    // Deleting the same conversation twice therefore reports a failure when the backend answers
    // 404 the second time, not a silent success.
    if (response.status == 404) return refusal(response, not_found);
    return check_success(response, "Failed to delete conversation");
}

Result<Json> backend_history_stats(const UserSession& user, std::stop_token stop) {
    const HttpResponse response = TRY(user.send({.method = "GET", .path = "/api/history/stats"}, stop));
    TRY(check_success(response, "Failed to load stats"));
    const auto reply = parse_json(response.body);
    // stats points into reply, so the return below copies the value before reply is gone. Broken
    // JSON and a missing "stats" end in the same failure.
    const Json* stats = reply ? member(*reply, "stats") : nullptr;
    if (!stats) return fail("Failed to parse stats: error decoding response body");
    return *stats;
}

Result<HistoryChanges> backend_history_changes(const UserSession& user,
                                               const std::optional<std::string>& since,
                                               std::stop_token stop) {
    // The value is encoded because a bare "+" in a query would be read as a space. Without `since`
    // the query is left out altogether.
    const std::string query = since ? "?since=" + form_encode(*since) : "";
    const HttpResponse response =
        TRY(user.send({.method = "GET", .path = "/api/history/changes" + query, .limit = 10s}, stop));
    TRY(check_success(response, "Failed to sync history"));
    return read_reply_as<HistoryChanges>(response, "Failed to parse history changes: ");
}

Result<std::string> backend_log_agent_run(const UserSession& user, const AgentLogRequest& run,
                                          std::stop_token stop) {
    // A missing conversation id is sent as an explicit null, so the key is present in each
    // request.
    const Json body = {{"conversationId", run.conversation_id ? Json(*run.conversation_id) : Json()},
                       {"task", run.task},
                       {"result", run.result},
                       {"app", "desktop"},
                       {"kind", run.kind},
                       {"status", run.status}};
    const HttpResponse response = TRY(user.send(
        {.path = "/api/agent/log", .body = body, .expired = "Session expired - please sign in again."},
        stop));
    TRY(check_success(response, "Failed to log agent run"));
    return TRY(read_reply_as<LogReply>(response, "Failed to parse log response: ")).conversation_id;
}

} // namespace zizo
