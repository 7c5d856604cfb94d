#pragma once

#include "backend/user_session.h"

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

// The conversations that the backend keeps for the user, in the order in which it tells them.
namespace zizo {

struct HistoryMessage {
    std::string id, role, content;
    std::optional<std::string> created_at;

    FIELDS(HistoryMessage, id, role, content, created_at)
};

struct HistoryConversation {
    std::string id;
    std::optional<std::string> title;
    std::optional<std::string> created_at, updated_at;
    std::optional<std::int64_t> message_count;
    std::optional<std::string> app, kind;

    FIELDS(HistoryConversation, id, title, created_at, updated_at, message_count, app, kind)
};

struct HistoryChanges {
    std::string now; // to be given as `since` the next time
    std::vector<HistoryConversation> conversations;
    std::vector<std::string> deleted; // ids

    static constexpr auto fields() {
        return record(field("now", &HistoryChanges::now),
                      field("conversations", &HistoryChanges::conversations).or_default(),
                      field("deleted", &HistoryChanges::deleted).or_default());
    }
};

Result<std::vector<HistoryConversation>>
backend_conversations(const UserSession& user, std::optional<std::uint32_t> limit, std::stop_token stop);
Result<std::vector<HistoryMessage>> backend_conversation_messages(const UserSession& user,
                                                                  const std::string& id,
                                                                  std::optional<std::uint32_t> limit,
                                                                  std::stop_token stop);
Result<> backend_delete_conversation(const UserSession& user, const std::string& id, std::stop_token stop);
Result<Json> backend_history_stats(const UserSession& user, std::stop_token stop);
Result<HistoryChanges> backend_history_changes(const UserSession& user,
                                               const std::optional<std::string>& since, std::stop_token stop);

// A finished piece of work, for the user's history.
struct AgentLogRequest {
    std::optional<std::string> conversation_id{}; // none: the backend chooses one
    std::string task{}, result{};
    std::string kind = "act";    // or "handoff"
    std::string status = "done"; // or "cancelled" or "failed"

    FIELDS(AgentLogRequest, conversation_id, task, result, kind, status)
};
// The id of the conversation in which it was filed.
Result<std::string> backend_log_agent_run(const UserSession& user, const AgentLogRequest& run,
                                          std::stop_token stop);

} // namespace zizo
