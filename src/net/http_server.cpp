// An HTTP/1.1 server on Boost.Beast and Boost.Asio.
#include "net/http_server.h"

#include "base/text.h"
#include "net/loopback.h"
#include "net/url.h"

#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/string_body.hpp>
#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace http = boost::beast::http;

namespace {

constexpr std::size_t largest_head = 64 * 1024;

// The status travels inside the failure. HttpServer's answer() turns this kind into a response,
// while any other failure of read_request() ends the connection without one.
std::unexpected<Failure> refuse(int status, std::string sentence) {
    Failure failure = fail(std::move(sentence), FailureKind::http_status).error();
    failure.status = status;
    return std::unexpected(std::move(failure));
}

ServedRequest to_served(http::request<http::string_body>&& message) {
    ServedRequest request;
    request.method = std::string(message.method_string());
    request.target = std::string(message.target());
    // Whoever takes us for a proxy sends the whole address.
    if (const auto address = parse_url(request.target)) request.target = address->target;
    // Cut only after a whole address has been reduced to its target. "/a?b=1" gives "/a"; without
    // a question mark find() gives npos and the path equals the target, which query() relies on.
    request.path = request.target.substr(0, request.target.find('?'));
    for (const auto& field : message)
        request.headers.push_back({std::string(field.name_string()), std::string(field.value())});
    request.body = std::move(message.body());
    return request;
}

// A streamed body has no length known beforehand, so it is announced as chunked. Otherwise the
// length is that of the body, also for HEAD, where write_response() sends the head alone.
std::string head_of(const ServedResponse& response) {
    std::string head = fmt::format("HTTP/1.1 {} {}\r\n", response.status, reason_phrase(response.status));
    if (!response.content_type.empty()) head += fmt::format("Content-Type: {}\r\n", response.content_type);
    for (const HttpHeader& header : response.headers)
        head += fmt::format("{}: {}\r\n", header.name, header.value);
    head += "Connection: close\r\n";
    if (response.stream) return head + "Transfer-Encoding: chunked\r\n\r\n";
    return head + fmt::format("Content-Length: {}\r\n\r\n", response.body.size());
}

} // namespace

// The first header of that name wins. The view points into this request and must not outlive it.
std::optional<std::string_view> ServedRequest::header(std::string_view name) const {
    for (const HttpHeader& header : headers) {
        if (equal_ignoring_ascii_case(header.name, name)) return header.value;
    }
    return std::nullopt;
}

std::optional<std::string> ServedRequest::query(std::string_view key) const {
    // Equal lengths mean that there was no question mark. For "/a?b=1" the path has 2 characters,
    // so the search begins at 3, with "b=1".
    if (path.size() == target.size()) return std::nullopt;
    return form_value(std::string_view(target).substr(path.size() + 1), key);
}

Result<ServedRequest> read_request(Socket& socket, const HttpServer::Options& options, std::stop_token stop) {
    // Shutting the socket down wakes a read that is waiting, which then finds the connection
    // closed. If the stop came earlier, this happens right here.
    const std::stop_callback end_reading(stop, [&] { socket.shut_down(); });
    http::request_parser<http::string_body> parser;
    // Without this the parser would pause after the head instead of going on to the body in the
    // same call.
    parser.eager(true);
    parser.header_limit(largest_head);
    parser.body_limit(options.largest_body);

    std::string unread;
    bool asked_to_go_on = false;
    while (!parser.is_done()) {
        // The limit starts anew with each piece; it does not bound the whole request.
        const std::string piece = TRY(socket.read(options.idle_limit));
        if (piece.empty()) return fail("the connection was closed");
        unread += piece;
        boost::system::error_code error;
        // The parser may take less than it is given, for instance nothing of a head that is still
        // incomplete. What it leaves must stay in front of the next piece.
        unread.erase(0, parser.put(boost::asio::buffer(unread), error));
        if (error == http::error::body_limit) return refuse(413, "The request is too large.");
        if (error == http::error::header_limit) return refuse(431, "The request's head is too large.");
        if (error && error != http::error::need_more) return refuse(400, "This is no HTTP request.");
        // Such a client holds its body back until it is told to go on. It is told once, and not at
        // all if the body has already come.
        if (parser.is_header_done() && !parser.is_done() && !asked_to_go_on &&
            parser.get()[http::field::expect] == "100-continue") {
            asked_to_go_on = true;
            deliver(socket, "HTTP/1.1 100 Continue\r\n\r\n", options.idle_limit, stop);
        }
    }
    return to_served(parser.release());
}

void write_response(Socket& socket, const ServedRequest& request, const ServedResponse& response,
                    Milliseconds idle_limit, std::stop_token stop) {
    const auto send = [&](std::string_view bytes) { return deliver(socket, bytes, idle_limit, stop); };
    const bool body_wanted = request.method != "HEAD";
    bool listening = send(head_of(response));
    if (listening && body_wanted && response.stream) {
        const auto send_piece = [&](std::string_view piece) {
            // An empty piece is skipped because a chunk of size zero would end the body. Sizes are
            // hexadecimal: 26 bytes go out as "1a". Once a send fails, `listening` stays false and
            // later pieces are dropped.
            if (listening && !piece.empty())
                listening = send(fmt::format("{:x}\r\n{}\r\n", piece.size(), piece));
            return listening;
        };
        response.stream(send_piece, stop);
        // The closing chunk tells the client that the body is complete, so it is sent only if all
        // before it got through.
        if (listening) send("0\r\n\r\n");
    } else if (listening && body_wanted) {
        send(response.body);
    }
    socket.finish();
}

struct HttpServer::Server {
    // The listener's threads keep `this`, so a Server must stay where it is. HttpServer holds it
    // by pointer and can therefore be moved.
    Server(int descriptor, Handler handler, Options options)
        : handler_(std::move(handler)), options_(options),
          listener_(descriptor, [this](Socket& socket, std::stop_token stop) { answer(socket, stop); }) {}

    std::uint16_t port() const { return listener_.port(); }

private:
    void answer(Socket& socket, std::stop_token stop) {
        const auto request = read_request(socket, options_, stop);
        if (request && options_.stop_when_client_leaves) {
            // The watch has to live until the response is written: its token stops both the
            // handler and the sending.
            const ClientWatch client(socket, stop);
            write_response(socket, *request, handler_(*request, client.token()), options_.idle_limit,
                           client.token());
        } else if (request) {
            write_response(socket, *request, handler_(*request, stop), options_.idle_limit, stop);
        } else if (request.error().kind == FailureKind::http_status) {
            ServedResponse refusal;
            refusal.status = request.error().status;
            refusal.content_type = "text/plain; charset=utf-8";
            refusal.body = request.error().sentence;
            // The request could not be read, so an empty one stands in; its method is not HEAD,
            // and the sentence is sent as the body.
            write_response(socket, {}, refusal, options_.idle_limit, stop);
        }
    }

    Handler handler_;
    Options options_;
    LoopbackListener listener_; // last: its threads use the others
};

Result<HttpServer> HttpServer::listen(std::span<const std::uint16_t> ports, Handler handler,
                                      Options options) {
    // The port is taken before any thread starts, so a failure here leaves nothing to undo. From
    // the next line on the listener owns the descriptor.
    const int descriptor = TRY(LoopbackListener::bind(ports));
    return HttpServer(std::make_unique<Server>(descriptor, std::move(handler), options));
}

HttpServer::HttpServer(std::unique_ptr<Server> server) : server_(std::move(server)) {}
// These are defined here because Server is complete only in this file. A server that has been
// moved from holds none, and port() must not be called on it.
HttpServer::HttpServer(HttpServer&&) noexcept = default;
HttpServer& HttpServer::operator=(HttpServer&&) noexcept = default;
HttpServer::~HttpServer() = default;
std::uint16_t HttpServer::port() const { return server_->port(); }

} // namespace zizo
