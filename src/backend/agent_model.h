#pragma once

#include "backend/user_session.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

// The backend's model as the agent and the meeting assistant use it.
namespace zizo {

struct AgentStepRequest {
    std::string system;
    // The conversation: a JSON array as text, in pieces. It is long, and most of it is as it was before.
    std::vector<std::string_view> contents = {"[]"};
    std::string_view tools = "[]"; // their declarations, as JSON text too
    std::optional<std::string> profile{};
    std::optional<Json> prompt_context{};
    std::optional<std::uint32_t> thinking_budget{};
    Milliseconds limit = 65s;
};

// One step. The reply's `parts` are the model's turn. A refusal carries its status and the wait that was
// asked for.
Result<Json> backend_agent_step(const UserSession& user, const AgentStepRequest& request,
                                std::stop_token stop);

// An answer that is handed on piece by piece, and then whole. None: this backend cannot stream; ask for a
// step.
Result<std::optional<std::string>> backend_agent_stream(const UserSession& user, const std::string& system,
                                                        const Json& contents,
                                                        std::optional<std::uint32_t> thinking_budget,
                                                        const std::function<void(std::string_view)>& on_piece,
                                                        std::stop_token stop);

// What the backend remembers about the user that fits the text. Never takes long and never fails.
std::optional<std::string> backend_memory_context(const UserSession& user, std::string_view text,
                                                  std::stop_token stop);

struct LiveToken {
    std::string token, ws_url;
    std::optional<std::string> model, system;
};
// Opens a live voice session. None: this backend has none.
Result<std::optional<LiveToken>> backend_live_token(const UserSession& user, const Json& prompt_context,
                                                    std::stop_token stop);

} // namespace zizo
