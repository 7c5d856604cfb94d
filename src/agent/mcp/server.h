#pragma once

#include "agent/mcp/transport.h"
#include "base/process.h"

#include <cstdint>
#include <string_view>

namespace zizo {

// A connected MCP server, for one thread at a time. A program that was started for it ends with it.
class McpServerHandle {
public:
    // Starts or reaches the server, shakes hands and asks for its tools.
    static Result<std::unique_ptr<McpServerHandle>> mcp_connect(const McpServerConfig& config,
                                                                HttpClient& http,
                                                                std::string_view our_version,
                                                                std::stop_token stop);

    // The `result` of the reply.
    Result<Json> mcp_request(std::string_view method, Json params, Milliseconds limit, std::stop_token stop);
    bool mcp_server_alive() const { return transport_->is_alive(); }
    // Whoever was left in the middle of a request may hang for ever, and is asked whether he still listens.
    bool mcp_server_answers(std::stop_token stop);
    bool was_left_waiting() const { return was_left_waiting_; }

    // While it lives, what the server does to files is kept as a command's would be that is started with this
    // environment.
    class Watched {
    public:
        Watched(const McpServerHandle& server, const Environment& environment);
        ~Watched();
        Watched(const Watched&) = delete;

    private:
        const std::filesystem::path link_;
    };

    const McpServerConfig& config() const { return config_; }
    const std::vector<Json>& tools() const { return tools_; } // as it listed them

private:
    McpServerHandle(const McpServerConfig& config, std::unique_ptr<McpTransport> transport,
                    std::string_view version)
        : config_(config), transport_(std::move(transport)), version_(version) {}

    Result<Json> request_once(std::string_view method, const Json& params, Milliseconds limit,
                              const std::stop_token& stop);
    Result<> shake_hands(const std::stop_token& stop);
    Result<> list_tools(const std::stop_token& stop);

    const McpServerConfig config_;
    const std::unique_ptr<McpTransport> transport_;
    const std::string version_;
    std::int64_t next_id_ = 0;
    bool was_left_waiting_ = false;
    std::vector<Json> tools_;
};

} // namespace zizo
