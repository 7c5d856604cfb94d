#pragma once

#include "backend/user_session.h"
#include "platform/secrets.h"

#include <condition_variable>
#include <filesystem>
#include <functional>
#include <mutex>

namespace zizo {

struct AuthUser {
    std::string id; // of a guest's account: "guest_…"
    std::optional<std::string> email{}, name{}, picture{}, plan{};

    FIELDS(AuthUser, id, email, name, picture, plan)
};

// The program's one road to the maker's server: the address, the session, and what lies in config.json. Every
// endpoint is a function in a header beside this one: backend_chat(user, ...). All of it may be used from
// any thread. The file is read at the first use, which takes a while when the desktop's key ring is slow:
// never from the window thread, but for present_user().
class BackendClient {
public:
    // No folder: what is set lasts as long as the program.
    BackendClient(HttpClient& http, Secrets& secrets, std::string base_url,
                  const std::optional<std::filesystem::path>& folder);

    const std::string& base_url() const { return base_url_; }
    bool is_on_this_machine() const;

    // Whoever is at the program now, to be taken when he asks for something: it may take long, and another
    // may have come when it is done.
    UserSession present_user();

    bool is_signed_in() const;
    bool has_account() const; // signed in, and not as a guest
    std::optional<AuthUser> current_user() const;
    std::optional<std::string> session_token() const; // for nobody's eyes: no log, no error, no page

    // The session holds from now on, whether or not it can be saved.
    void set_session(const std::string& token, const AuthUser& user);
    // The user leaves. What he has begun can still be sent until forget_token().
    UserSession clear_session();
    void forget_token(const UserSession& left);
    // The backend no longer takes that token. Its user may come back.
    void clear_session(const std::string& token);
    // Called after each of them that changed who is signed in. Given before there is a second thread.
    void when_user_changes(std::function<void()> tell) { user_changed_ = std::move(tell); }
    // Until he is signed in, or anybody where there is no id. None: somebody asked for the end.
    std::optional<UserSession> wait_for_user(const std::string& id, std::stop_token stop);

    Json mcp_servers() const; // a list
    Result<> set_mcp_servers(const Json& servers);

    // In nobody's name.
    Result<HttpResponse> send(const BackendRequest& request, std::stop_token stop);

private:
    friend class UserSession;
    using Account = UserSession::Account;
    struct State {
        std::string device_id;
        Json mcp_servers = Json::array();
        // As it lies in the file. It stays there while the key ring cannot reveal it and nobody signs in or
        // out.
        std::optional<std::string> unrevealed_token;
    };
    void load() const;
    Account look_at(const std::shared_ptr<Account>& account) const;
    void change_session(const std::function<void()>& edit);
    Result<> save() const;
    std::optional<std::string> token_to_store(const Account& account, const State& state) const;

    using Exchange = std::function<Result<HttpResponse>(const HttpRequest&)>;
    Result<HttpResponse> exchange(const BackendRequest& request, const std::optional<std::string>& token,
                                  const Exchange& exchange);

    HttpClient& http_;
    Secrets& secrets_;
    const std::string base_url_;
    const std::filesystem::path config_file_;

    mutable std::once_flag loaded_;
    mutable std::mutex lock_; // of the state and of all accounts, held for moments
    mutable State state_;
    std::shared_ptr<Account> present_;
    mutable std::condition_variable_any session_changed_;
    std::function<void()> user_changed_ = [] {};
    // Held from the look at the state to the end of writing, so that the newest state is written last.
    mutable std::mutex saving_;
};

} // namespace zizo
