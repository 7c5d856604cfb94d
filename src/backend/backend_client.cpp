#include "backend/backend_client.h"

#include "backend/failure_texts.h"
#include "base/encoding.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "net/url.h"
#include "net/whose_socket.h"

namespace zizo {

namespace {

// config.json
struct StoredConfig {
    std::optional<std::string> backend_url;   // told, never used: the address belongs to the build
    std::optional<std::string> session_token; // protected
    std::optional<AuthUser> user;
    std::optional<std::string> device_id;
    std::optional<Json> mcp_servers;
    std::optional<std::vector<std::string>> bridge_trusted_origins; // the user's own, kept as it is

    static constexpr auto fields() {
        return record(field("backend_url", &StoredConfig::backend_url),
                      field("session_token", &StoredConfig::session_token),
                      field("user", &StoredConfig::user), field("device_id", &StoredConfig::device_id),
                      field("mcp_servers", &StoredConfig::mcp_servers),
                      field("bridge_trusted_origins", &StoredConfig::bridge_trusted_origins));
    }
};

// The words of a refusal are shown to the user, and a server or a proxy may quote the request in them.
std::string without_token(std::string refusal, const std::string& token) {
    constexpr std::size_t shortest_secret = 8; // less would also be found in ordinary words
    return token.size() < shortest_secret ? refusal : replace_all(std::move(refusal), token, "…");
}

// On this machine others can listen too, and would get the session, chats and screenshots.
bool leads_to_another_user(const std::string& address) {
    const auto url = parse_url(address);
    return url && url->is_this_machine() && is_taken_by_another_user(url->port);
}

} // namespace

BackendClient::BackendClient(HttpClient& http, Secrets& secrets, std::string base_url,
                             const std::optional<fs::path>& folder)
    : http_(http), secrets_(secrets), base_url_(std::move(base_url)),
      config_file_(folder ? *folder / "config.json" : fs::path()) {}

// ---- What is kept

void BackendClient::load() const {
    StateFile<StoredConfig> file(config_file_);
    const StoredConfig stored = file.get();
    state_.user = stored.user;
    state_.mcp_servers = stored.mcp_servers.value_or(Json::array());
    if (stored.session_token) {
        if (auto token = secrets_.reveal(*stored.session_token))
            state_.session_token = std::move(*token);
        else
            state_.unrevealed_token = stored.session_token;
    }
    const bool is_known = stored.device_id && !is_blank(*stored.device_id);
    state_.device_id = is_known ? *stored.device_id : random_uuid();
    if (is_known || config_file_.empty()) return;
    (void)file.change([this](StoredConfig& first) {
        first.device_id = state_.device_id;
        first.session_token = token_to_store(state_);
    });
}

std::optional<std::string> BackendClient::token_to_store(const State& state) const {
    if (!state.session_token) return state.unrevealed_token;
    auto protected_token = secrets_.protect(*state.session_token);
    if (protected_token) return std::move(*protected_token);
    log("backend", "the session will not outlast the program: " + protected_token.error().sentence);
    return std::nullopt;
}

BackendClient::State BackendClient::state() const {
    std::call_once(loaded_, [this] { load(); });
    const std::lock_guard held(lock_);
    return state_;
}

Result<> BackendClient::change(const std::function<void(State&)>& edit) {
    std::call_once(loaded_, [this] { load(); });
    {
        const std::lock_guard held(lock_);
        edit(state_);
    }
    return save();
}

Result<> BackendClient::save() const {
    if (config_file_.empty()) return fail("No config directory available");
    const std::lock_guard one_at_a_time(saving_);
    State state;
    {
        const std::lock_guard held(lock_);
        state = state_;
    }
    const std::optional<std::string> token = token_to_store(state);
    // The file is read anew, because the user may have written into it.
    const auto saved = StateFile<StoredConfig>(config_file_).change([&](StoredConfig& stored) {
        stored.backend_url = base_url_;
        stored.session_token = token;
        stored.user = state.user;
        stored.device_id = state.device_id;
        stored.mcp_servers = state.mcp_servers;
    });
    if (!saved) return std::unexpected(saved.error());
    return {};
}

bool BackendClient::is_signed_in() const { return state().session_token.has_value(); }

bool BackendClient::has_account() const {
    const State now = state();
    return now.session_token && now.user && !now.user->id.starts_with("guest_");
}

std::optional<AuthUser> BackendClient::current_user() const { return state().user; }

std::optional<std::string> BackendClient::session_token() const { return state().session_token; }

bool BackendClient::is_on_this_machine() const {
    const auto url = parse_url(base_url());
    return url && url->is_this_machine();
}

Json BackendClient::mcp_servers() const { return state().mcp_servers; }

namespace {

void log_unsaved(const Result<>& saved) {
    if (!saved) log("backend", "the session could not be saved: " + saved.error().sentence);
}

} // namespace

void BackendClient::change_session(const std::function<void(State&)>& edit) {
    bool is_another = false;
    log_unsaved(change([&](State& state) {
        const auto user = [&] {
            return state.session_token && state.user ? std::optional(state.user->id) : std::nullopt;
        };
        const auto before = user();
        edit(state);
        is_another = user() != before;
    }));
    session_changed_.notify_all();
    if (is_another) user_changed_();
}

void BackendClient::set_session(const std::string& token, const AuthUser& user) {
    change_session([&](State& state) {
        state.session_token = token;
        state.user = user;
        state.unrevealed_token.reset();
    });
}

void BackendClient::clear_session() {
    change_session([](State& state) {
        state.session_token.reset();
        state.user.reset();
        state.unrevealed_token.reset();
    });
}

void BackendClient::clear_session(const std::string& token) {
    change_session([&](State& state) {
        if (state.session_token != token) return;
        state.session_token.reset();
        state.user.reset();
    });
}

bool BackendClient::wait_for_user(const std::string& id, std::stop_token stop) const {
    std::unique_lock held(lock_);
    return session_changed_.wait(
        held, std::move(stop), [&] { return state_.session_token && state_.user && state_.user->id == id; });
}

Result<> BackendClient::set_mcp_servers(const Json& servers) {
    return change([&](State& state) { state.mcp_servers = servers; });
}

// ---- Requests

Result<HttpResponse> BackendClient::exchange(const BackendRequest& request, const Exchange& exchange) {
    const State now = state();
    const bool is_for_another = !request.user.empty() && now.user && now.user->id != request.user;
    std::optional<std::string> token;
    if (request.session != BackendRequest::Session::none && !is_for_another) token = now.session_token;
    if (!token && request.session == BackendRequest::Session::required)
        return fail(std::string(request.signed_out));

    HttpRequest message;
    message.method = request.method;
    message.url = base_url_ + request.path;
    message.headers = request.headers;
    message.total_limit = request.limit;
    if (token) message.headers.push_back({"Authorization", "Bearer " + *token});
    if (request.body) message.body = write_json(*request.body);
    message.long_body = request.written_body;
    if (!message.body.empty() || !message.long_body.empty())
        message.headers.push_back({"Content-Type", "application/json"});
    Result<HttpResponse> response = fail("another user's server is there", FailureKind::unreachable);
    if (!leads_to_another_user(message.url)) response = exchange(message);
    if (!response) {
        response.error().sentence = backend_network_error_text(response.error(), is_on_this_machine());
    } else if (response->status == 401 && !request.expired.empty()) {
        if (token) clear_session(*token);
        return refusal(*response, std::string(request.expired));
    } else if (!response->succeeded() && token) {
        response->body = without_token(std::move(response->body), *token);
    }
    return response;
}

Result<HttpResponse> BackendClient::send(const BackendRequest& request, std::stop_token stop) {
    return exchange(request, [&](const HttpRequest& message) { return http_.send(message, stop); });
}

Result<HttpResponse> BackendClient::stream(const BackendRequest& request, const HttpClient::OnPiece& on_piece,
                                           std::stop_token stop) {
    return exchange(request, [&](const HttpRequest& message) -> Result<HttpResponse> {
        bool succeeded = false;
        std::string refusal;
        const auto on_head = [&](const HttpResponse& head) {
            succeeded = head.succeeded();
            return true;
        };
        const auto piece_or_refusal = [&](std::string_view piece) {
            if (succeeded) return on_piece(piece);
            refusal += piece;
            return true;
        };
        HttpResponse response = TRY(http_.stream(message, on_head, piece_or_refusal, stop));
        response.body = std::move(refusal);
        return response;
    });
}

} // namespace zizo
