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

// One connection, either end of it. Sending and receiving may happen in different threads. Pings are
// answered.
class WebSocket {
public:
    struct Options {
        std::vector<HttpHeader> headers; // control characters refuse the connection
        Milliseconds connect_limit = 15s;
        std::size_t largest_message = 64 * 1024 * 1024;
        // A lost network looks alive for minutes. With this a quiet peer is pinged, and the connection breaks
        // when nothing comes for so long.
        std::optional<Milliseconds> silence_limit{};
    };
    struct CloseReason {
        int code = 0;
        std::string text;
    };

    // ws or wss. Proxy and certificates come from the environment. Fails with timed_out when the limit has
    // passed, http_status when the server refuses, and unreachable when no (safe) connection can be had.
    static Result<WebSocket> connect(const std::string& url, const Options& options,
                                     std::stop_token stop = {});

    WebSocket(WebSocket&&) noexcept;
    WebSocket& operator=(WebSocket&&) noexcept;
    ~WebSocket();

    // Returns when the message is on its way. One that is not taken within the limit breaks the connection,
    // and so does a stop.
    Result<> send(std::string_view data, bool binary = false, Milliseconds limit = 30s,
                  std::stop_token stop = {});
    // None: the other side has closed. Fails on time-out and stop, and can then go on; also when the
    // connection broke.
    Result<std::optional<WebSocketMessage>> receive(Milliseconds limit, std::stop_token stop = {});
    void set_largest_message(std::size_t bytes);     // of those that begin from now on
    std::optional<CloseReason> close_reason() const; // what the other side said when it closed
    void close(); // from any thread; ends what others wait for on this connection

    struct Connection;

private:
    friend class WebSocketServer;
    explicit WebSocket(std::unique_ptr<Connection>);
    std::unique_ptr<Connection> connection_;
};

// Accepts on 127.0.0.1 alone, and this user alone. `admit` sees each request (its Origin among the headers)
// before anything else happens and answers nothing to let it in, or the refusal. It also sees requests that
// ask for no WebSocket. `serve` runs in a thread of the connection's own.
class WebSocketServer {
public:
    using Admit = std::function<std::optional<ServedResponse>(const ServedRequest&)>;
    static constexpr int hang_up = 0; // the status of a refusal without a word
    using Serve = std::function<void(WebSocket, const ServedRequest&, std::stop_token)>;
    static Result<WebSocketServer> listen(std::span<const std::uint16_t> ports, Admit admit, Serve serve,
                                          std::size_t largest_message = WebSocket::Options{}.largest_message);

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
