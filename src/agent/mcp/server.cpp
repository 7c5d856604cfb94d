// The client's side of the Model Context Protocol, revision 2025-03-26.
#include "agent/mcp/server.h"

#include "agent/state/keeper.h"
#include "base/files.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

// A url wins if a command is given too, and a blank value counts as not given.
Result<std::unique_ptr<McpTransport>> transport_for(const McpServerConfig& config, HttpClient& http,
                                                    std::stop_token stop) {
    if (!is_blank(config.url.value_or(""))) return reach_mcp_address(config, http);
    if (!is_blank(config.command)) return start_mcp_program(config, std::move(stop));
    return fail("needs a \"command\" (stdio) or a \"url\" (HTTP)");
}

} // namespace

// Returns a server once it is ready for calls: reached, greeted and with its tools listed. A
// failure on the way destroys the half-made server and its transport.
Result<std::unique_ptr<McpServerHandle>> McpServerHandle::mcp_connect(const McpServerConfig& config,
                                                                      HttpClient& http,
                                                                      std::string_view our_version,
                                                                      std::stop_token stop) {
    auto transport = TRY(transport_for(config, http, stop));
    std::unique_ptr<McpServerHandle> server(new McpServerHandle(config, std::move(transport), our_version));
    TRY(server->shake_hands(stop));
    if (auto listed = server->list_tools(stop); !listed) {
        const std::string words = server->transport_->last_words();
        // Adds what the transport last had to say, unless the sentence has it already. Empty words
        // are contained in any sentence, so they add nothing.
        if (!listed.error().sentence.contains(words)) listed.error().sentence += words;
        return std::unexpected(std::move(listed.error()));
    }
    return server;
}

// Repeats a request once, and just when the session was lost; other failures go straight to the
// caller, since the server may already have acted on the request. `params` is passed on by
// reference, so it is still whole for the second try.
Result<Json> McpServerHandle::mcp_request(std::string_view method, Json params, Milliseconds limit,
                                          std::stop_token stop) {
    auto result = request_once(method, params, limit, stop);
    if (result || !transport_->has_lost_session()) return result;
    TRY(shake_hands(stop));
    return request_once(method, params, limit, stop);
}

bool McpServerHandle::mcp_server_answers(std::stop_token stop) {
    constexpr auto patience = 3s;
    if (!mcp_server_alive()) return false;
    // The ping is for a server that left its last request unanswered; otherwise being alive is
    // enough, and the call costs no round trip.
    if (!was_left_waiting_) return true;
    const auto reply = transport_->exchange({{"jsonrpc", "2.0"}, {"id", ++next_id_}, {"method", "ping"}},
                                            patience, std::move(stop));
    // Any reply will do, even a JSON-RPC error: it shows that the server is reading again.
    was_left_waiting_ = !reply;
    return reply.has_value();
}

// Each request gets a new id, so that a late reply to one given up earlier can be told from the
// reply to this one.
Result<Json> McpServerHandle::request_once(std::string_view method, const Json& params, Milliseconds limit,
                                           const std::stop_token& stop) {
    auto reply = transport_->exchange(
        {{"jsonrpc", "2.0"}, {"id", ++next_id_}, {"method", method}, {"params", params}}, limit, stop);
    const FailureKind why = reply ? FailureKind::other : reply.error().kind;
    // Set when the wait was cut short, by time or by the user, and cleared by any other outcome.
    // mcp_server_answers() and the registry go by it before they use the server again.
    was_left_waiting_ = why == FailureKind::timed_out || why == FailureKind::stopped;
    if (!reply) {
        // Gives "timed out (tools/list)", for example, while a stop by the user keeps its plain
        // sentence.
        if (why != FailureKind::stopped) reply.error().sentence += fmt::format(" ({})", method);
        return reply;
    }
    if (const Json* error = member(*reply, "error")) {
        // An error without a text message is quoted whole as JSON. Secrets go before the cut,
        // which could otherwise leave a part of one.
        const std::string said =
            without_secrets(text_member(*error, "message").value_or(write_json(*error)), config_);
        return fail("MCP error: " + truncate_ellipsis_n(said, 20'000));
    }
    return std::move((*reply)["result"]);
}

// The protocol wants this order: "initialize" answered, then the notification, then other
// requests. It runs at the start and again for each lost session, where exchange() has dropped the
// old id.
Result<> McpServerHandle::shake_hands(const std::stop_token& stop) {
    TRY(request_once("initialize",
                     {{"protocolVersion", "2025-03-26"},
                      {"capabilities", Json::object()},
                      {"clientInfo", {{"name", "revir-id-iveruru"}, {"version", version_}}}},
                     25s, stop));
    transport_->notify(
        {{"jsonrpc", "2.0"}, {"method", "notifications/initialized"}, {"params", Json::object()}}, stop);
    return {};
}

// Follows the server's cursor from page to page. The limit of 20 ends the loop for a server that
// always names another page; what came until then is kept. A page that fails makes the whole
// listing fail. Tools are appended, so a second call on the same server would list them twice.
Result<> McpServerHandle::list_tools(const std::stop_token& stop) {
    constexpr int most_pages = 20;
    Json params = Json::object();
    for (int page = 0; page < most_pages; ++page) {
        const Json listed = TRY(request_once("tools/list", params, 20s, stop));
        for (const Json& tool : list_member(listed, "tools"))
            tools_.push_back(tool);
        const std::string cursor = text_member(listed, "nextCursor").value_or("");
        if (cursor.empty()) break;
        params["cursor"] = cursor;
    }
    return {};
}

// For as long as this object lives, a link at the transport's place leads to the folder that the
// environment names. It is an extra: with no place, no such variable or a failure to create the
// link, the server simply runs without it.
McpServerHandle::Watched::Watched(const McpServerHandle& server, const Environment& environment)
    : link_(server.transport_->place_of_keeper()) {
    const auto folder = environment.find(keeper_variable);
    std::error_code stays_unwatched;
    // The parent folder has to exist before the link can be made in it.
    if (!link_.empty() && folder != environment.end() && make_private_folder(link_.parent_path()))
        std::filesystem::create_directory_symlink(folder->second, link_, stays_unwatched);
}

McpServerHandle::Watched::~Watched() {
    std::error_code was_not_watched;
    // Removes the link itself and not the folder it leads to. The form with an error code is used
    // because a destructor must not throw.
    if (!link_.empty()) std::filesystem::remove(link_, was_not_watched);
}

} // namespace zizo
