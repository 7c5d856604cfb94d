#pragma once

#include "agent/tools/browser_link_status.h"
#include "link/auth_sync.h"
#include "link/bridge_memory.h"
#include "link/bridge_state.h"
#include "link/delegations.h"
#include "link/handoffs.h"
#include "link/link_config.h"
#include "link/link_services.h"
#include "link/link_tasks.h"

#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

struct LinkInfo {
    bool connected = false, paired = false;
    std::uint16_t port = 0;
    std::string pair_code;
    bool accept_tasks = false;
    std::optional<std::string> via;
    std::uint64_t browsers = 0;

    FIELDS(LinkInfo, connected, paired, port, pair_code, accept_tasks, via, browsers)
};

// The desktop's side of the link to the browser extension: who is let in, and where his frames go.
// docs/connect-a-browser-or-an-agent.md tells the protocol; bridge_server.h carries it.
class Bridge {
public:
    explicit Bridge(const LinkServices& services);

    // Of one connection one after the other.
    ConnectionId connect(BridgeLine line);
    void bridge_dispatch(ConnectionId from, std::string text);
    void disconnect(ConnectionId id);

    LinkInfo link_info();
    LinkInfo link_set_accept_tasks(bool accept);
    LinkInfo link_new_pair_code();              // whoever came in with the old one is a stranger from now on
    void user_changes(const std::string& user); // "": nobody. His account lets in his browsers alone
    void link_cancel_task(const std::string& id);
    BrowserLinkStatus status() const;

    const LinkServices& services;
    BridgeState connections;
    LinkSettings settings{services.folder, services.secrets};
    BridgeMemory memory{services.folder, services.clock};
    LinkTasks tasks{services.events, services.clock};
    Delegations delegations{connections, tasks, memory, services.files, services.events, services.clock};
    Handoffs handoffs{services, connections, settings, tasks};
    AuthSync auth_sync{services, connections};

private:
    void dispatch_for_linked(ConnectionId from, std::string_view type, Json frame);
    void greet(ConnectionId from, const Json& frame);
    void judge_proof(ConnectionId from, const Json& frame);
    void bridge_link_verify(ConnectionId from, std::int64_t exp, const std::string& proof,
                            std::stop_token stop);
    void bridge_mark_linked(ConnectionId id, std::string_view via);
    void open_copilot(ConnectionId from, const Json& frame);
    void reveal_path(ConnectionId from, const Json& frame);
    void bridge_emit_status();
    void unlink_all(std::string_view via);

    std::mutex pairing_;  // from the look at a code to the link: no new code comes in between
    std::string user_;    // whose account lets browsers in
    std::mutex emitting_; // the newest status is told last
};

} // namespace zizo
