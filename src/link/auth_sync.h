#pragma once

#include "link/bridge_state.h"
#include "link/link_services.h"

#include <atomic>
#include <string>

namespace zizo {

// The user signs in once: whichever side has an account passes it to the other, by a one-time code of the
// backend. None of these waits; a failure is a line in the log.
class AuthSync {
public:
    AuthSync(const LinkServices& services, BridgeState& connections)
        : services_(services), connections_(connections) {}

    void auth_sync_spawn_offer(ConnectionId browser);
    void auth_sync_request_signin(ConnectionId browser);
    void auth_sync_redeem(std::string code); // never in place of a real account
    void user_changes(const AuthChange& change);

private:
    void auth_sync_offer(ConnectionId browser, std::stop_token stop);

    const LinkServices& services_;
    BridgeState& connections_;
    std::atomic<bool> redeem_in_progress_ = false;
};

} // namespace zizo
