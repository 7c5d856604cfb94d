#pragma once

#include "base/cancellable_calls.h"
#include "link/api/agent_api_config.h"
#include "link/api/agent_api_tools.h"
#include "net/http_server.h"

#include <atomic>
#include <cstdint>
#include <span>
#include <stop_token>
#include <string>

namespace zizo {

inline constexpr std::uint16_t agent_api_ports[] = {47830, 47831, 47832, 47833, 47834};

struct AgentApiInfo {
    bool enabled = false, allow_desktop = false;
    std::string url, token;
    bool running = false; // it has a port

    FIELDS(AgentApiInfo, enabled, allow_desktop, url, token, running)
};

// Our MCP server, for other agents on this machine that have the user's token.
class AgentApi {
public:
    explicit AgentApi(Bridge& bridge);

    // On the first free port until the stop comes, also while it is switched off. Returns at once when no
    // port is free.
    void agent_api_listen(std::span<const std::uint16_t> ports, std::stop_token stop);
    // The reply, as it is sent. What a client that has left had asked for goes on, but no result is spent on
    // it.
    std::string agent_api_handle(const ServedRequest& request, std::stop_token client_left,
                                 std::stop_token stop);

    AgentApiInfo agent_api_info();
    AgentApiInfo agent_api_set(bool enabled, bool allow_desktop);
    AgentApiInfo agent_api_new_token(); // ends what runs for the old one

private:
    void note(const Json& notification);
    Json answer(const Json& message, const AgentApiConfig& config, std::stop_token client_left,
                std::stop_token stop);

    const std::string version_;
    AgentApiSettings settings_;
    AgentApiTools tools_;
    CancellableCalls waiting_clients_; // by the ids of their requests
    std::atomic<std::uint16_t> port_ = 0;
};

} // namespace zizo
