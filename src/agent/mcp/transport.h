#pragma once

#include "agent/mcp/server_config.h"
#include "base/clock.h"
#include "base/result.h"

#include <filesystem>
#include <memory>
#include <stop_token>

// How JSON-RPC 2.0 messages reach an MCP server: the stdio and Streamable HTTP transports.
namespace zizo {

class HttpClient;

constexpr std::size_t longest_mcp_message = 64 * 1024 * 1024;

// For one thread at a time.
class McpTransport {
public:
    virtual ~McpTransport() = default;

    // The reply to a request, whole. What the server asks meanwhile is answered. The limit is for all of it.
    virtual Result<Json> exchange(const Json& request, Milliseconds limit, std::stop_token stop) = 0;
    virtual void notify(const Json& notification, std::stop_token stop) = 0;

    virtual bool is_alive() const = 0;
    // The server no longer knows us, and has done nothing about the last request. A new handshake helps.
    virtual bool has_lost_session() const { return false; }
    virtual std::string last_words() const { return {}; } // " - server said: ...", if it has
    // While a link to a keeper's folder lies there, what the server does to files is kept. Empty: nobody can.
    virtual std::filesystem::path place_of_keeper() const { return {}; }
};

Result<std::unique_ptr<McpTransport>> start_mcp_program(const McpServerConfig& config, std::stop_token stop);
Result<std::unique_ptr<McpTransport>> reach_mcp_address(const McpServerConfig& config, HttpClient& http);

// The server numbers its own requests, so an id alone makes no reply.
bool is_mcp_reply_to(const Json& message, const Json& request);
// What we say to a message of the server; none where it asks nothing.
std::optional<Json> answer_to_mcp_server(const Json& message);

} // namespace zizo
