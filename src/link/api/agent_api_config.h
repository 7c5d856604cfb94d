#pragma once

#include "base/files.h"
#include "base/record.h"
#include "platform/secrets.h"

#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

struct AgentApiConfig {
    bool enabled = false, allow_desktop = false;
    std::string token{};
    std::stop_token revoked{};         // stops when there is a new token, or all is switched off
    std::stop_token desktop_revoked{}; // stops when no tasks on the desktop are wanted any more

    FIELDS(AgentApiConfig, enabled, allow_desktop, token)
};

// Kept in agent_api.json from the first change on. A change holds at once, whether or not it can be saved.
// The first use may wait for the desktop's key ring: never from the window thread.
class AgentApiSettings {
public:
    AgentApiSettings(const std::optional<fs::path>& folder, Secrets& secrets);

    AgentApiConfig agent_api_config_load();
    void allow(bool enabled, bool allow_desktop); // off is off for desktop tasks too
    void renew_token();

private:
    void revoke(std::unique_lock<std::mutex> held, std::stop_source& what);
    AgentApiConfig& loaded();
    void agent_api_config_save();

    StateFile<AgentApiConfig> file_;
    Secrets& secrets_;
    std::mutex lock_;
    std::optional<AgentApiConfig> config_; // with the token revealed
    std::stop_source revoke_, revoke_desktop_;
};

} // namespace zizo
