#include "backend/backend_client.h"

#include "backend/failure_texts.h"
#include "base/encoding.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "net/url.h"
#include "net/whose_socket.h"

#include <algorithm>
#include <fstream>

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

    FIELDS(StoredConfig, backend_url, session_token, user, device_id, mcp_servers, bridge_trusted_origins)
};

// The words of a refusal are shown to the user, and a server or a proxy may quote the request in them.
std::string without_token(std::string refusal, const std::string& token) {
    constexpr std::size_t shortest_secret = 8; // less would also be found in ordinary words
    return token.size() < shortest_secret ? refusal : replace_all(std::move(refusal), token, "…");
}

// Where a full disk has no room for a new file, the old one would sign in at the next start whoever has left.
// It stays as long as it is: JSON may hold blanks.
void overwrite_token(const fs::path& file, const std::optional<std::string>& present_user) {
    const std::string text = read_file(file).value_or("");
    const auto stored = read_json<StoredConfig>(text);
    if (!stored || !stored->session_token) return;
    if (present_user && stored->user && stored->user->id == present_user) return;
    const std::string token = write_json(*stored->session_token);
    const std::string nothing = "null" + std::string(std::max<std::size_t>(token.size(), 4) - 4, ' ');
    std::fstream in_place(file, std::ios::in | std::ios::out | std::ios::binary);
    in_place.seekp(std::streamoff(text.find(token)));
    if (!in_place.write(nothing.data(), std::streamsize(nothing.size())).flush())
        log("backend", "the session is still in " + file.string());
}

} // namespace

struct UserSession::Account {
    std::string id{}; // stays when the token has expired
    std::optional<std::string> token{};
    std::optional<AuthUser> user{};
    std::stop_source leaves{};

    std::optional<std::string> signed_in_as() const {
        return token && user ? std::optional(user->id) : std::nullopt;
    }
};

BackendClient::BackendClient(HttpClient& http, Secrets& secrets, std::string base_url,
                             const std::optional<fs::path>& folder)
    : http_(http), secrets_(secrets), base_url_(std::move(base_url)),
      config_file_(folder ? *folder / "config.json" : fs::path()), present_(std::make_shared<Account>()) {}

// ---- What is kept

void BackendClient::load() const {
    StateFile<StoredConfig> file(config_file_);
    const StoredConfig stored = file.get();
    present_->user = stored.user;
    present_->id = stored.user.value_or(AuthUser()).id;
    state_.mcp_servers = stored.mcp_servers.value_or(Json::array());
    if (stored.session_token) {
        if (auto token = secrets_.reveal(*stored.session_token))
            present_->token = std::move(*token);
        else
            state_.unrevealed_token = stored.session_token;
    }
    const bool is_known = stored.device_id && !is_blank(*stored.device_id);
    state_.device_id = is_known ? *stored.device_id : random_uuid();
    if (is_known || config_file_.empty()) return;
    (void)file.change([this](StoredConfig& first) {
        first.device_id = state_.device_id;
        first.session_token = token_to_store(*present_, state_);
    });
}

std::optional<std::string> BackendClient::token_to_store(const Account& account, const State& state) const {
    if (!account.token) return state.unrevealed_token;
    auto protected_token = secrets_.protect(*account.token);
    if (protected_token) return std::move(*protected_token);
    log("backend", "the session will not outlast the program: " + protected_token.error().sentence);
    return std::nullopt;
}

// By reference, since present_ may only be read under the lock.
UserSession::Account BackendClient::look_at(const std::shared_ptr<Account>& account) const {
    std::call_once(loaded_, [this] { load(); });
    const std::lock_guard held(lock_);
    return *account;
}

Result<> BackendClient::save() const {
    if (config_file_.empty()) return fail("No config directory available");
    const std::lock_guard one_at_a_time(saving_);
    std::unique_lock held(lock_);
    const Account account = *present_;
    const State state = state_;
    held.unlock();
    const std::optional<std::string> token = token_to_store(account, state);
    // The file is read anew, because the user may have written into it.
    const auto saved = StateFile<StoredConfig>(config_file_).change([&](StoredConfig& stored) {
        stored.backend_url = base_url_;
        stored.session_token = token;
        stored.user = account.user;
        stored.device_id = state.device_id;
        stored.mcp_servers = state.mcp_servers;
    });
    if (saved) return {};
    overwrite_token(config_file_, account.signed_in_as());
    return std::unexpected(saved.error());
}

bool BackendClient::is_signed_in() const { return look_at(present_).token.has_value(); }

bool BackendClient::has_account() const {
    const auto id = look_at(present_).signed_in_as();
    return id && !id->starts_with("guest_");
}

std::optional<AuthUser> BackendClient::current_user() const { return look_at(present_).user; }

std::optional<std::string> BackendClient::session_token() const { return look_at(present_).token; }

bool BackendClient::is_on_this_machine() const {
    const auto url = parse_url(base_url());
    return url && url->is_this_machine();
}

Json BackendClient::mcp_servers() const {
    std::call_once(loaded_, [this] { load(); });
    const std::lock_guard held(lock_);
    return state_.mcp_servers;
}

Result<> BackendClient::set_mcp_servers(const Json& servers) {
    std::call_once(loaded_, [this] { load(); });
    {
        const std::lock_guard held(lock_);
        state_.mcp_servers = servers;
    }
    return save();
}

// ---- Who is at the program

UserSession BackendClient::present_user() {
    const std::lock_guard held(lock_);
    return {*this, present_};
}

void BackendClient::change_session(const std::function<void()>& edit) {
    std::call_once(loaded_, [this] { load(); });
    std::unique_lock held(lock_);
    const auto before = present_;
    const auto id_before = before->signed_in_as();
    edit();
    const bool has_left = present_ != before, is_another = present_->signed_in_as() != id_before;
    held.unlock();
    if (has_left) before->leaves.request_stop(); // in this thread, and whoever it wakes may ask us
    session_changed_.notify_all();
    if (const auto saved = save(); !saved)
        log("backend", "the session could not be saved: " + saved.error().sentence);
    if (is_another) user_changed_();
}

void BackendClient::set_session(const std::string& token, const AuthUser& user) {
    change_session([&] {
        if (!present_->id.empty() && present_->id != user.id) present_ = std::make_shared<Account>();
        present_->id = user.id;
        present_->token = token;
        present_->user = user;
        state_.unrevealed_token.reset();
    });
}

UserSession BackendClient::clear_session() {
    UserSession left = present_user();
    change_session([&] {
        left.account_ = std::exchange(present_, std::make_shared<Account>());
        state_.unrevealed_token.reset();
    });
    return left;
}

void BackendClient::forget_token(const UserSession& left) {
    const std::lock_guard held(lock_);
    left.account_->token.reset();
}

void BackendClient::clear_session(const std::string& token) {
    change_session([&] {
        if (present_->token != token) return;
        present_->token.reset();
        present_->user.reset();
    });
}

std::optional<UserSession> BackendClient::wait_for_user(const std::string& id, std::stop_token stop) {
    std::call_once(loaded_, [this] { load(); });
    std::unique_lock held(lock_);
    const auto is_here = [&] {
        const auto now = present_->signed_in_as();
        return now && (id.empty() || now == id);
    };
    if (!session_changed_.wait(held, std::move(stop), is_here)) return std::nullopt;
    return UserSession(*this, present_);
}

std::stop_token UserSession::until_he_leaves() const { return account_->leaves.get_token(); }

std::optional<std::string> UserSession::token() const { return client_->look_at(account_).token; }

bool UserSession::is_signed_in() const { return token().has_value(); }

std::string UserSession::user_id() const { return client_->look_at(account_).id; }

// ---- Requests

Result<HttpResponse> BackendClient::exchange(const BackendRequest& request,
                                             const std::optional<std::string>& token,
                                             const Exchange& exchange) {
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
    return exchange(request, std::nullopt,
                    [&](const HttpRequest& message) { return http_.send(message, stop); });
}

Result<HttpResponse> UserSession::send(const BackendRequest& request, std::stop_token stop) const {
    const auto his = token();
    if (!his) return fail(std::string(request.signed_out));
    return client_->exchange(request, his,
                             [&](const HttpRequest& message) { return client_->http_.send(message, stop); });
}

Result<HttpResponse> UserSession::stream(const BackendRequest& request, const HttpClient::OnPiece& on_piece,
                                         std::stop_token stop) const {
    const auto his = token();
    if (!his) return fail(std::string(request.signed_out));
    return client_->exchange(request, his, [&](const HttpRequest& message) -> Result<HttpResponse> {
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
        HttpResponse response = TRY(client_->http_.stream(message, on_head, piece_or_refusal, stop));
        response.body = std::move(refusal);
        return response;
    });
}

} // namespace zizo
