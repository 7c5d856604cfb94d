#pragma once

#include "base/clock.h"
#include "base/result.h"

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

struct HttpHeader {
    std::string name, value; // control characters refuse the request
};

struct FormPart {
    std::string name, content;
    std::string file_name, content_type; // empty: a plain field
};

struct HttpRequest {
    std::string method = "GET";
    std::string url; // sent as it stands: dot segments are not folded
    std::vector<HttpHeader> headers;
    std::string body;
    std::string_view long_body; // instead, and not copied: it outlives the exchange
    std::vector<FormPart> form; // instead of a body
    Milliseconds connect_limit = 15s;
    Milliseconds total_limit = 65s; // of the whole exchange; with stream(), of the wait for the next piece
    std::uint64_t largest_body = 64 * 1024 * 1024; // counted while reading
    int redirects = 10; // http and https only; headers that name us are not handed to another host
};

struct HttpResponse {
    int status = 0;
    std::vector<HttpHeader> headers;
    std::string body;
    std::string final_url;
    bool succeeded() const { return status >= 200 && status < 300; }
    std::optional<std::string_view> header(std::string_view name) const; // any letter case
};

std::string_view reason_phrase(int status); // "Not Found"; empty for a number without one

// Any status is an answer, not a failure. A failure is unreachable (no connection stood), timed_out, stopped
// or other; its sentence is the transport's own short text and never holds the address's query or a header.
// Proxy and certificates come from the environment. Connections are kept and used again.
class HttpClient {
public:
    HttpClient();
    ~HttpClient();

    Result<HttpResponse> send(const HttpRequest& request, std::stop_token stop = {});

    // Hands on the body piece by piece, in the calling thread; the server waits meanwhile. `on_head` sees
    // status and headers before the first piece. Either returns false to end the exchange, which is then no
    // failure.
    using OnHead = std::function<bool(const HttpResponse&)>;
    using OnPiece = std::function<bool(std::string_view)>;
    Result<HttpResponse> stream(const HttpRequest& request, const OnHead& on_head, const OnPiece& on_piece,
                                std::stop_token stop = {});

private:
    struct Transfers;
    std::unique_ptr<Transfers> transfers_;
};

} // namespace zizo
