// A Model Context Protocol server: JSON-RPC 2.0 over Streamable HTTP, without sessions or streams.
#include "link/api/agent_api.h"

#include "base/encoding.h"
#include "base/waiting.h"
#include "link/api/agent_api_request.h"
#include "net/loopback.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr Milliseconds idle_limit = 10s, request_limit = 900s;

constexpr char instructions[] =
    "Zizo drives the user's real PC. browser_task does web work in their logged-in browser (forms, "
    "dashboards, sites that need their account); desktop_task (if enabled) runs terminal, files and desktop "
    "apps. Give each task a complete, self-contained instruction with the goal, the site/app and what to "
    "return. Check zizo_status first if a task fails.";
constexpr char wrong_token[] = "missing or wrong bearer token (copy it from Settings -> Agent API)";
constexpr char accepted[] = "HTTP/1.1 202 Accepted\r\nContent-Length: 0\r\nConnection: close\r\n\r\n";

std::string agent_api_http_reply(int status, std::string_view body) {
    return fmt::format("HTTP/1.1 {} {}\r\nContent-Type: application/json\r\nContent-Length: {}\r\n"
                       "Cache-Control: no-store\r\nConnection: close\r\n\r\n{}",
                       status, reason_phrase(status), body.size(), body);
}

std::string refusal_reply(int status, std::string_view why) {
    return agent_api_http_reply(status, write_json({{"error", why}}));
}

// No value means that the request may go on. The order decides what a client is told: while the
// API is off it gets 403 whatever its token, and a wrong token gets 401 before the path or method
// is looked at. A GET to another path with the right token gets 404, not 405.
std::optional<std::string> refusal_of(const ServedRequest& request, const AgentApiConfig& config) {
    constexpr std::string_view scheme = "Bearer ";
    const std::string_view host = request.header("host").value_or("");
    const std::string_view authorization = request.header("authorization").value_or("");
    // The first keeps web pages out, the second those that have pointed a name of theirs here (DNS
    // rebinding).
    if (request.header("origin")) return refusal_reply(403, "browser origins are not allowed");
    // The colon is part of the match, so a host without a port is refused too.
    if (!host.starts_with("127.0.0.1:") && !host.starts_with("localhost:"))
        return refusal_reply(403, "bad host");
    if (!config.enabled)
        return refusal_reply(403,
                             "The Zizo Agent API is off. Turn it on in Zuze Vuvurar: Settings -> Agent API.");
    // The comparison takes constant time so that its duration does not tell how much of a guess
    // was right.
    if (!authorization.starts_with(scheme) ||
        !equal_in_constant_time(authorization.substr(scheme.size()), config.token))
        return refusal_reply(401, wrong_token);
    if (request.path != "/mcp") return refusal_reply(404, "use POST /mcp");
    if (request.method != "POST") return refusal_reply(405, "POST JSON-RPC to /mcp");
    return std::nullopt;
}

std::optional<ServedRequest> receive_request(Socket& socket, std::stop_token stop) {
    // Shutting the socket down wakes a read that is blocked. The callback is gone when this
    // function returns, so a later stop does not reach the socket through it.
    const std::stop_callback end_reading(stop, [&] { socket.shut_down(); });
    const auto deadline = std::chrono::steady_clock::now() + request_limit;
    // A single read may wait 10 seconds, and the deadline of 900 seconds holds for all of them
    // together. It is checked before a read, so the last one may run past it. An empty piece
    // stands for both limits and for the end of the data, and the reader gives up on it.
    return read_agent_api_request([&] {
        return std::chrono::steady_clock::now() < deadline ? socket.read(idle_limit).value_or("") : "";
    });
}

} // namespace

AgentApi::AgentApi(Bridge& bridge)
    : version_(bridge.services.version), settings_(bridge.services.folder, bridge.services.secrets),
      tools_(bridge) {}

void AgentApi::agent_api_listen(std::span<const std::uint16_t> ports, std::stop_token stop) {
    const auto descriptor = LoopbackListener::bind(ports);
    if (!descriptor) return;
    // One connection carries one request: the replies say "Connection: close". A request that
    // can't be read ends the connection without an answer.
    const LoopbackListener listener(*descriptor, [this](Socket& socket, std::stop_token closing) {
        const auto request = receive_request(socket, closing);
        if (!request) return;
        const ClientWatch client(socket, {});
        deliver(socket, agent_api_handle(*request, client.token(), closing), idle_limit, closing);
        socket.finish();
    });
    port_ = listener.port();
    // The listener lives in this scope, so the thread has to stay here until the stop. The length
    // of the sleep means nothing; a full one just starts the next.
    while (system_clock().sleep(24h, stop))
        continue;
}

std::string AgentApi::agent_api_handle(const ServedRequest& request, std::stop_token client_left,
                                       std::stop_token stop) {
    // A copy from this moment. Its stop tokens belong to the settings that let the request in, so
    // a later change can still end it.
    const AgentApiConfig config = settings_.agent_api_config_load();
    if (auto refusal = refusal_of(request, config)) return std::move(*refusal);
    const auto message = parse_json(request.body);
    if (!message)
        return agent_api_http_reply(
            400, R"({"jsonrpc":"2.0","id":null,"error":{"code":-32700,"message":"parse error"}})");
    // In JSON-RPC a message without an id is a notification: it gets a bare 202 and no result,
    // whatever its method.
    const Json* id = member(*message, "id");
    if (!id) {
        note(*message);
        return accepted;
    }
    const AnyStop end(std::move(stop), config.revoked);
    // The key is the id as JSON text, so the number 7 and the string "7" stay apart. note() writes
    // the id in the same way to find the call again.
    const auto answer_client = waiting_clients_.begin(write_json(*id), [&](std::stop_token gave_up) {
        return answer(*message, config, std::move(gave_up), end.token());
    });
    Json reply = answer_client(std::move(client_left));
    // The settings changed while the answer was being worked out, so the result is withheld. The
    // check against the new settings picks the reason: 403 if the API is off, 401 if the token is
    // new. If it was switched off and on again with the same token, that check finds nothing, and
    // the 401 stands in.
    if (config.revoked.stop_requested())
        return refusal_of(request, settings_.agent_api_config_load())
            .value_or(refusal_reply(401, wrong_token));
    reply["jsonrpc"] = "2.0";
    reply["id"] = *id;
    return agent_api_http_reply(200, write_json(reply));
}

// The SDK's client gives up after a minute, and says so without hanging up. Clients number alike, so this may
// mean another one's request: that is told to ask again.
void AgentApi::note(const Json& notification) {
    if (text_member(notification, "method") != "notifications/cancelled") return;
    const Json* params = member(notification, "params");
    if (const Json* id = params ? member(*params, "requestId") : nullptr)
        waiting_clients_.cancel(write_json(*id));
}

// Returns just the "result" or "error" member; agent_api_handle adds the version and the id. An
// unknown method is therefore still sent with HTTP status 200.
Json AgentApi::answer(const Json& message, const AgentApiConfig& config, std::stop_token client_left,
                      std::stop_token stop) {
    const std::string method = text_member(message, "method").value_or("");
    const Json params = message.value("params", Json::object());
    if (method == "ping") return {{"result", Json::object()}};
    // The client gets back the protocol version it asked for, and the fixed one if it named none.
    if (method == "initialize")
        return {{"result",
                 {{"protocolVersion", text_member(params, "protocolVersion").value_or("2025-03-26")},
                  {"capabilities", {{"tools", Json::object()}}},
                  {"serverInfo", {{"name", "zizo"}, {"version", version_}}},
                  {"instructions", instructions}}}};
    if (method == "tools/list") return {{"result", {{"tools", agent_api_tools_list(config.allow_desktop)}}}};
    if (method == "tools/call") {
        const bool is_on_desktop = text_member(params, "name") == "desktop_task";
        // Switching off desktop tasks must not end browser tasks, so those get an empty token,
        // which never stops.
        const AnyStop end(std::move(stop), is_on_desktop ? config.desktop_revoked : std::stop_token());
        return {{"result", tools_.agent_api_tools_call(config.allow_desktop, params, std::move(client_left),
                                                       end.token())}};
    }
    return {{"error", {{"code", -32601}, {"message", "method not found: " + method}}}};
}

AgentApiInfo AgentApi::agent_api_info() {
    const AgentApiConfig config = settings_.agent_api_config_load();
    // Read once, so that the address and the running flag agree even if the listener gets its port
    // meanwhile. Until then the first port, 47830, is shown with running false.
    const std::uint16_t port = port_;
    return {config.enabled, config.allow_desktop,
            fmt::format("http://127.0.0.1:{}/mcp", port != 0 ? port : agent_api_ports[0]), config.token,
            port != 0};
}

AgentApiInfo AgentApi::agent_api_set(bool enabled, bool allow_desktop) {
    // The settings are read again for the answer, so it shows what now holds: disabled with
    // desktop allowed comes back as both off.
    settings_.allow(enabled, allow_desktop);
    return agent_api_info();
}

AgentApiInfo AgentApi::agent_api_new_token() {
    settings_.renew_token();
    return agent_api_info();
}

} // namespace zizo
