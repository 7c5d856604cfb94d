#pragma once

#include "backend/user_session.h"
#include "base/json.h"
#include "base/result.h"

#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

enum class Thinking { usual, deeper };

// What a run asks its model, whichever that is. It points into the run, and holds for one step.
struct ModelStep {
    const UserSession& user; // who asks
    std::string_view run_id, system_instruction, environment;
    bool autonomous = true;
    std::vector<std::string_view> contents; // the conversation: a JSON array as text, in pieces
    std::string_view tools;                 // their declarations, as JSON text too
    std::span<const std::string> tool_names;
    Thinking thinking = Thinking::usual;
    std::vector<std::string> said_by_user{};        // no shortening may cut this away
    std::span<const std::string> earlier_answers{}; // shortened first; the newest leads, and stays whole
};

// Who answers the steps of runs. From any thread.
class AgentModel {
public:
    virtual ~AgentModel() = default;

    // One attempt. The reply's `parts` are the model's turn, of which `cutOff` says that more was to come.
    virtual Result<Json> take_step(const ModelStep& step, std::stop_token stop) = 0;
    // After a failure that may pass by itself. False: this one knows that it won't.
    virtual bool is_worth_asking_again(const ModelStep& step, const Failure& failure) const = 0;
};

} // namespace zizo
