#pragma once

#include "base/clock.h"
#include "base/json.h"
#include "base/result.h"
#include "net/http_client.h"
#include "platform/secrets.h"

#include <condition_variable>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace zizo {

struct AuthUser {
    std::string id; // of a guest's account: "guest_…"
    std::optional<std::string> email{}, name{}, picture{}, plan{};

    static constexpr auto fields() {
        return record(field("id", &AuthUser::id), field("email", &AuthUser::email),
                      field("name", &AuthUser::name), field("picture", &AuthUser::picture),
                      field("plan", &AuthUser::plan));
    }
};

// One request to the backend. The defaults are what most of them want.
struct BackendRequest {
    enum class Session { required, when_held, none };

    std::string method = "POST";
    std::string path; // appended to the base address as it stands
    std::optional<Json> body{};
    std::string_view written_body{}; // instead: JSON text, which is not copied
    Milliseconds limit = 65s;
    std::vector<HttpHeader> headers{};
    Session session = Session::required;
    std::string_view user{}; // by whom it is sent or not at all; empty: by whoever is signed in
    // The answer when there is no session; nothing is sent then.
    std::string_view signed_out = "Not signed in";
    // The answer to a 401, which then ends the session; empty: it is a status like others.
    std::string_view expired{};
};

// The program's one road to the maker's server: the address, the session, and what lies in config.json. Every
// endpoint is a function in a header beside this one: backend_chat(client, ...). All of it may be used from
// any thread. The file is read at the first use, which takes a while when the desktop's key ring is slow:
// never from the window thread.
class BackendClient {
public:
    // No folder: what is set lasts as long as the program.
    BackendClient(HttpClient& http, Secrets& secrets, std::string base_url,
                  const std::optional<std::filesystem::path>& folder);

    const std::string& base_url() const { return base_url_; }
    bool is_on_this_machine() const;

    bool is_signed_in() const;
    bool has_account() const; // signed in, and not as a guest
    std::optional<AuthUser> current_user() const;
    std::optional<std::string> session_token() const; // for nobody's eyes: no log, no error, no page

    // The session holds from now on, whether or not it can be saved.
    void set_session(const std::string& token, const AuthUser& user);
    void clear_session();
    // Ends that session alone: what is said about an old one does not concern one that began meanwhile.
    void clear_session(const std::string& token);
    // Called after each of them that changed who is signed in. Given before there is a second thread.
    void when_user_changes(std::function<void()> tell) { user_changed_ = std::move(tell); }
    // Until he is signed in. False: somebody asked for the end.
    bool wait_for_user(const std::string& id, std::stop_token stop) const;

    Json mcp_servers() const; // a list
    Result<> set_mcp_servers(const Json& servers);

    // Any status but an `expired` 401 is an answer. A failure is worded by backend_network_error_text().
    Result<HttpResponse> send(const BackendRequest& request, std::stop_token stop);
    // The body of a success goes to `on_piece` as it comes, any other into the response. The limit is for
    // each piece.
    Result<HttpResponse> stream(const BackendRequest& request, const HttpClient::OnPiece& on_piece,
                                std::stop_token stop);

private:
    struct State {
        std::optional<std::string> session_token;
        std::optional<AuthUser> user;
        std::string device_id;
        Json mcp_servers = Json::array();
        // As it lies in the file. It stays there while the key ring cannot reveal it and nobody signs in or
        // out.
        std::optional<std::string> unrevealed_token;
    };
    State state() const;
    void load() const;
    Result<> change(const std::function<void(State&)>& edit);
    void change_session(const std::function<void(State&)>& edit);
    Result<> save() const;
    std::optional<std::string> token_to_store(const State& state) const;

    using Exchange = std::function<Result<HttpResponse>(const HttpRequest&)>;
    Result<HttpResponse> exchange(const BackendRequest& request, const Exchange& exchange);

    HttpClient& http_;
    Secrets& secrets_;
    const std::string base_url_;
    const std::filesystem::path config_file_;

    mutable std::once_flag loaded_;
    mutable std::mutex lock_; // of the state, held for moments
    mutable State state_;
    mutable std::condition_variable_any session_changed_;
    std::function<void()> user_changed_ = [] {};
    // Held from the look at the state to the end of writing, so that the newest state is written last.
    mutable std::mutex saving_;
};

} // namespace zizo
