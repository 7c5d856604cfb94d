#pragma once

#include "agent/run/model/agent_model.h"
#include "agent/state/connection_health.h"
#include "backend/backend_client.h"

namespace zizo {

// The model behind the maker's server. Each step also tells how the connection to it is.
class BackendModel final : public AgentModel {
public:
    BackendModel(BackendClient& backend, ConnectionHealth& connection, std::string_view version,
                 Clock& clock = system_clock())
        : backend_(backend), connection_(connection), version_(version), clock_(clock) {}

    Result<Json> take_step(const ModelStep& step, std::stop_token stop) override;
    bool is_worth_asking_again(const ModelStep& step, const Failure&) const override {
        return step.user.is_signed_in();
    }

private:
    BackendClient& backend_;
    ConnectionHealth& connection_;
    const std::string version_; // of this program
    Clock& clock_;
};

} // namespace zizo
