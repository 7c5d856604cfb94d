#pragma once

#include "agent/mcp/server.h"
#include "base/workers.h"

#include <map>
#include <mutex>
#include <span>

namespace zizo {

// The MCP servers that no run uses at the moment: one is started once, and kept for as long as its entry
// stays the same. From any thread.
class McpRegistry {
public:
    using Server = std::shared_ptr<McpServerHandle>; // shared only while a start hands it over

    McpRegistry(Workers& workers, HttpClient& http, std::string_view our_version,
                Milliseconds start_wait = 8s)
        : workers_(workers), http_(http), version_(our_version), start_wait_(start_wait) {}

    // One for each entry, the caller's alone; those that have to be started start side by side. A start that
    // takes too long goes on, and its server is here the next time.
    std::vector<Result<Server>> mcp_get_or_start_servers(std::span<const McpServerConfig> configs,
                                                         std::stop_token stop);
    void mcp_registry_insert(Server server); // ends it when it is dead, one too many, or there already
    void mcp_registry_clear();               // at the end of the program: none is taken afterwards

private:
    Server take_idle(const McpServerConfig& config);

    Workers& workers_;
    HttpClient& http_;
    const std::string version_;
    const Milliseconds start_wait_;

    std::mutex lock_;
    std::map<std::string, Server> idle_; // by fingerprint
    bool is_closed_ = false;
};

} // namespace zizo
