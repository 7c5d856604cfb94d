#pragma once

#include "base/clock.h"
#include "base/result.h"
#include "net/http_client.h"
#include "net/http_server.h"

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

namespace zizo {

struct WebSocketMessage {
    std::string data;
    bool binary = false;
};

// One connection, either end of it. Sending and receiving may happen in different threads. Pings are answered.
class WebSocket {
public:
    struct Options {
        std::vector<HttpHeader> headers;
        Milliseconds connect_limit = 15s;
        std::size_t largest_message = 64 * 1024 * 1024;
    };
    static Result<WebSocket> connect(const std::string& url, const Options& options, std::stop_token stop = {});

    WebSocket(WebSocket&&) noexcept;
    WebSocket& operator=(WebSocket&&) noexcept;
    ~WebSocket();

    Result<> send(std::string_view data, bool binary = false);
    // None: the other side has closed. Fails on time-out and stop, and can then go on.
    Result<std::optional<WebSocketMessage>> receive(Milliseconds limit, std::stop_token stop = {});
    void close();

private:
    friend class WebSocketServer;
    struct Connection;
    explicit WebSocket(std::shared_ptr<Connection>);
    std::shared_ptr<Connection> connection_;
};

// Accepts on 127.0.0.1 alone. `admit` sees the request (its Origin among the headers) before anything else happens and
// answers 101 to let it in, or the refusing status. `serve` runs in a thread of the connection's own.
class WebSocketServer {
public:
    using Admit = std::function<int(const ServedRequest&)>;
    using Serve = std::function<void(WebSocket, const ServedRequest&, std::stop_token)>;
    static Result<WebSocketServer> listen(std::span<const std::uint16_t> ports, Admit admit, Serve serve);

    WebSocketServer(WebSocketServer&&) noexcept;
    WebSocketServer& operator=(WebSocketServer&&) noexcept;
    ~WebSocketServer();
    std::uint16_t port() const;

private:
    struct Server;
    explicit WebSocketServer(std::unique_ptr<Server>);
    std::unique_ptr<Server> server_;
};

} // namespace zizo
