#pragma once

#include "backend/backend_client.h"

#include <functional>
#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

struct AuthResponse {
    bool success = false;
    std::optional<std::string> session_token;
    std::optional<AuthUser> user{};

    static constexpr auto fields() {
        return record(field("success", &AuthResponse::success),
                      field("sessionToken", &AuthResponse::session_token),
                      field("user", &AuthResponse::user));
    }
};

// What the pages know of the session.
struct AuthState {
    bool signed_in = false;
    std::optional<AuthUser> user{};

    FIELDS(AuthState, signed_in, user)
};

// Told whenever somebody signs in or out, or a session ends by itself.
struct AuthChange {
    bool signed_in = false;
    std::optional<AuthUser> user{};
    // What the last user had open is not for whoever comes now: he has signed out, or another has signed in.
    // After a session that ended by itself he goes on where he was.
    bool has_left = false;

    FIELDS(AuthChange, signed_in, user, has_left)
};

// Signing in, staying signed in, and signing out.
class Session {
public:
    Session(BackendClient& client, std::function<void(const AuthChange&)> tell);

    AuthState get_auth_state() const;
    AuthState ensure_session(std::stop_token stop); // a guest's session from an earlier version ends here
    AuthState verify_session(std::stop_token stop); // asks the backend; without an answer the session stays
    // With an access token of the sign-in service.
    Result<AuthState> sign_in_with_token(const std::string& access_token, std::stop_token stop);
    // With the one-time code of another program of the user's. A real account stays as it is.
    Result<AuthState> sign_in_with_handoff(const std::string& code, std::stop_token stop);
    void sign_out(std::stop_token stop);

private:
    void tell_of_user(bool has_signed_out = false);

    BackendClient& client_;
    std::function<void(const AuthChange&)> tell_;
    std::mutex lock_;
    std::string last_user_; // his id; empty: not known yet
};

// Keeps the session that a reply grants and tells what the pages shall know.
AuthState accept_session(BackendClient& client, const AuthResponse& reply);

// A one-time code with which another program of the user's signs in to his account.
Result<std::string> backend_create_handoff(const UserSession& user, std::stop_token stop);

// The base address, when a backend answers there.
Result<std::string> backend_health(BackendClient& client, std::stop_token stop);

} // namespace zizo
