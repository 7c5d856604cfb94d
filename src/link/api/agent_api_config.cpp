/*
 * Keeps the settings in memory with the token readable, and in the file with the token protected.
 * A load hands out a copy along with stop tokens for the present state. A change edits the
 * settings in memory, saves them, and then stops those that hold the earlier tokens. One lock
 * guards it all, and the private methods expect it to be held.
 */
#include "link/api/agent_api_config.h"

#include "base/encoding.h"

namespace zizo {

namespace {

constexpr std::size_t shortest_token = 20;

std::string agent_api_generate_token() { return "zizo_" + hex_encode(random_bytes(32)); }

} // namespace

AgentApiSettings::AgentApiSettings(const std::optional<fs::path>& folder, Secrets& secrets)
    : file_(folder, "agent_api.json"), secrets_(secrets) {}

AgentApiConfig AgentApiSettings::agent_api_config_load() {
    const std::lock_guard held(lock_);
    AgentApiConfig config = loaded();
    config.revoked = revoke_.get_token();
    config.desktop_revoked = revoke_desktop_.get_token();
    return config;
}

void AgentApiSettings::allow(bool enabled, bool allow_desktop) {
    std::unique_lock held(lock_);
    loaded().enabled = enabled;
    loaded().allow_desktop = enabled && allow_desktop;
    agent_api_config_save();
    // One source is enough when all is switched off, because desktop tasks listen to the general
    // token as well.
    if (!enabled)
        revoke(std::move(held), revoke_);
    else if (!allow_desktop)
        revoke(std::move(held), revoke_desktop_);
}

void AgentApiSettings::renew_token() {
    std::unique_lock held(lock_);
    loaded().token = agent_api_generate_token();
    agent_api_config_save();
    revoke(std::move(held), revoke_);
}

// The fresh source is in place before the lock is released, so a load from then on gets a token
// that has not been stopped.
void AgentApiSettings::revoke(std::unique_lock<std::mutex> held, std::stop_source& what) {
    std::stop_source old = std::exchange(what, {});
    held.unlock(); // whoever is stopped may ask for the settings
    old.request_stop();
}

AgentApiConfig& AgentApiSettings::loaded() {
    if (config_) return *config_;
    config_ = file_.get();
    config_->token = secrets_.reveal(config_->token).value_or("");
    // A token that can't be revealed is empty here and so too short. The whole record is then
    // replaced: the API is off, with a new token.
    if (config_->token.size() < shortest_token) config_ = AgentApiConfig{.token = agent_api_generate_token()};
    return *config_;
}

void AgentApiSettings::agent_api_config_save() {
    const auto token = secrets_.protect(config_->token);
    const auto store = [&](AgentApiConfig& stored) {
        stored = {config_->enabled, config_->allow_desktop, *token};
    };
    if (token && file_.change(store)) return;
    // Or the next start would let in whoever was locked out.
    std::error_code is_not_there;
    std::filesystem::remove(file_.path(), is_not_there);
}

} // namespace zizo
