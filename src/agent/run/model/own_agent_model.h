#pragma once

#include "agent/run/model/agent_model.h"
#include "models/own/own_model.h"

#include <mutex>

namespace zizo {

// The user's own model for the runs of the main window and their sub-agents, while he has chosen it; `usual`
// for all others. It sees no pictures and holds little: every step is cut to fit.
class OwnAgentModel final : public AgentModel {
public:
    OwnAgentModel(OwnModel& own, AgentModel& usual, Events& events)
        : own_(own), usual_(usual), events_(events) {}

    Result<Json> take_step(const ModelStep& step, std::stop_token stop) override;
    bool is_worth_asking_again(const ModelStep& step, const Failure& failure) const override;

private:
    bool uses_my_ai_model(std::string_view run_id) const;
    Result<Json> my_ai_agent_step(const ModelStep& step, std::stop_token stop);
    Json fitted_tools(std::string_view declarations, std::size_t window);

    OwnModel& own_;
    AgentModel& usual_;
    Events& events_;

    // The tools of a step are mostly those of the step before.
    std::mutex lock_;
    std::string last_declarations_;
    std::size_t last_window_ = 0;
    Json last_fitted_;
};

} // namespace zizo
