/*
 * Runs an MCP server under node for a test and tells a client how to reach it, either as a command
 * or as an address on this machine. The class finds a port, starts the child and waits until it
 * reports that it listens. After end(), start() brings it back on the same port, so config() stays
 * valid.
 */
#pragma once

#include "agent/mcp/server_config.h"
#include "base/process.h"
#include "net/http_server.h"

#include <fmt/format.h>

namespace zizo {

// One of the MCP project's own servers.
inline std::string reference_server(std::string_view name) {
    return fmt::format("{}/node_modules/@modelcontextprotocol/server-{}/dist/index.js", TEST_PEERS, name);
}

inline McpServerConfig node_server(std::string name, std::vector<std::string> arguments) {
    return {.name = std::move(name), .command = find_program("node").value(), .args = std::move(arguments)};
}

// "server-everything" over Streamable HTTP. It cannot be asked to choose its port.
class EverythingOverHttp {
public:
    EverythingOverHttp() {
        for (int attempt = 0; attempt < 5 && !child_; ++attempt) {
            // Port 0 lets the system choose a free one. The listener is gone when the statement
            // ends, and somebody else may take the port before the child does; hence several
            // attempts.
            port_ = HttpServer::listen(0, {})->port();
            start();
        }
    }
    void start() {
        child_ = ChildProcess::start({.arguments = {"node", "--experimental-global-webcrypto",
                                                    reference_server("everything"), "streamableHttp"},
                                      .environment = {{"PORT", std::to_string(port_)}}},
                                     {.output = ChildProcess::Stream::nothing})
                     .value();
        for (std::string said; !said.contains("listening");) {
            const std::string piece = child_->read_error(60s).value_or("");
            // A failed read counts as empty too. Dropping the child leaves child_ empty, so the
            // constructor tries another port.
            if (piece.empty()) return end();
            said += piece;
        }
    }
    void end() { child_.reset(); }
    McpServerConfig config() const {
        return {.name = "everything", .url = fmt::format("http://127.0.0.1:{}/mcp", port_)};
    }

private:
    std::uint16_t port_ = 0;
    std::optional<ChildProcess> child_;
};

} // namespace zizo
