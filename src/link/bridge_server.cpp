// The bridge's WebSocket server (RFC 6455).
#include "link/bridge_server.h"

#include "base/log.h"
#include "base/text.h"
#include "base/waiting.h"
#include "net/web_socket.h"

#include <fmt/ranges.h>

#include <atomic>

namespace zizo {

namespace {

// Browsers name the page behind every WebSocket, and no page can pass for an extension. Who names none is no
// page, and has to pair like everybody.
bool is_allowed_origin(std::string_view origin) {
    return origin.empty() || origin.starts_with("chrome-extension://") ||
           origin.starts_with("moz-extension://");
}

std::optional<ServedResponse> admit(const ServedRequest& request) {
    if (!equal_ignoring_ascii_case(request.method, "GET"))
        return ServedResponse{.status = WebSocketServer::hang_up};
    // The extension's probe for our port: a socket that fails would leave an error in the browser's log.
    if (!equal_ignoring_ascii_case(request.header("upgrade").value_or(""), "websocket"))
        return ServedResponse{
            .status = 204, .content_type = "", .headers = {{"Access-Control-Allow-Origin", "*"}}};
    if (!is_allowed_origin(request.header("origin").value_or("")))
        return ServedResponse{.status = 403, .body = "origin not allowed", .content_type = "text/plain"};
    return std::nullopt;
}

constexpr std::size_t largest_of_a_stranger = 1024 * 1024;

// Writes frames in their order, so that nobody waits for a slow browser. Instead of back-pressure, one that
// has stopped reading is hung up on.
class BridgeWriter {
public:
    BridgeWriter(WebSocket& socket, Workers& workers) : socket_(socket), queue_(workers) {}
    ~BridgeWriter() {
        hang_up_.request_stop();
        socket_.close();
    }

    BridgeLine line() {
        return {[this](std::string frame) { queue(std::move(frame)); }, hang_up_,
                [this](bool linked) {
                    socket_.set_largest_message(linked ? WebSocket::Options{}.largest_message
                                                       : largest_of_a_stranger);
                }};
    }

private:
    void queue(std::string frame) {
        constexpr std::size_t most_waiting_bytes = 64 * 1024 * 1024;
        if (waiting_bytes_.fetch_add(frame.size()) > most_waiting_bytes) return void(hang_up_.request_stop());
        queue_.add([this, frame = std::move(frame)](std::stop_token) {
            if (hang_up_.stop_requested() || !socket_.send(frame)) hang_up_.request_stop();
            waiting_bytes_ -= frame.size();
        });
    }

    WebSocket& socket_;
    std::stop_source hang_up_;
    std::atomic<std::size_t> waiting_bytes_ = 0;
    WorkQueue queue_; // last: its jobs use the others
};

void bridge_connection(Bridge& bridge, WebSocket socket, std::stop_token stop) {
    BridgeWriter writer(socket, bridge.services.workers);
    const BridgeLine line = writer.line();
    const AnyStop end(std::move(stop), line.hang_up.get_token());
    const ConnectionId id = bridge.connect(line);
    try {
        for (;;) {
            const auto message = socket.receive(1h, end.token());
            if (!message && message.error().kind == FailureKind::timed_out) continue;
            if (!message || !*message) break;
            if (!(*message)->binary) bridge.bridge_dispatch(id, std::move((*message)->data));
        }
    } catch (const std::exception& failure) { // its line must not outlive the writer
        log("bridge", failure.what());
    }
    bridge.disconnect(id);
}

} // namespace

void bridge_listen(Bridge& bridge, std::span<const std::uint16_t> ports, std::stop_token stop) {
    const auto server = WebSocketServer::listen(
        ports, admit,
        [&](WebSocket socket, const ServedRequest&, std::stop_token closing) {
            bridge_connection(bridge, std::move(socket), std::move(closing));
        },
        largest_of_a_stranger);
    if (!server)
        return log("bridge",
                   fmt::format("no free port in [{}] - browser bridge disabled", fmt::join(ports, ", ")));
    bridge.connections.set_port(server->port());
    log("bridge", fmt::format("listening on 127.0.0.1:{}", server->port()));
    bridge.settings.link_config_load(); // the first browser should not wait for the key ring
    while (bridge.services.clock.sleep(5s, stop))
        bridge.delegations.look_after_silent_tasks();
}

} // namespace zizo
