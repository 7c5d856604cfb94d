#pragma once

#include "base/result.h"
#include "net/http_client.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>

namespace zizo {

struct ServedRequest {
    std::string method, target, path; // target as it came; path without the query, not decoded
    std::vector<HttpHeader> headers;
    std::string body;
    std::optional<std::string_view> header(std::string_view name) const;
    std::optional<std::string> query(std::string_view key) const; // decoded
};

struct ServedResponse {
    int status = 200;
    std::string body;
    std::string content_type = "application/json";
    std::vector<HttpHeader> headers;
    // Instead of a body: called with a function that sends a piece and returns false when nobody listens any
    // more.
    std::function<void(const std::function<bool(std::string_view)>&, std::stop_token)> stream;
};

// A server for this user of this machine alone (127.0.0.1). Each request has a thread of its own. Ends, with
// what it is doing, when it is destroyed.
class HttpServer {
public:
    using Handler = std::function<ServedResponse(const ServedRequest&, std::stop_token)>;
    struct Options {
        std::size_t largest_body = 64 * 1024 * 1024;
        Milliseconds idle_limit = 30s;
        bool stop_when_client_leaves = false; // the handler: what takes long is not wanted any more then
    };

    // The first free one of `ports`; 0 is any. Addresses are reused, so that a restart finds its port free.
    static Result<HttpServer> listen(std::span<const std::uint16_t> ports, Handler handler, Options options);
    static Result<HttpServer> listen(std::uint16_t port, Handler handler) {
        return listen(std::span(&port, 1), std::move(handler), Options{});
    }
    HttpServer(HttpServer&&) noexcept;
    HttpServer& operator=(HttpServer&&) noexcept;
    ~HttpServer();
    std::uint16_t port() const;

private:
    struct Server;
    explicit HttpServer(std::unique_ptr<Server>);
    std::unique_ptr<Server> server_;
};

} // namespace zizo
