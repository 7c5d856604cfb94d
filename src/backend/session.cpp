/*
 * Exchanges a token or a one-time code for a backend session, checks it, ends it, and reports
 * changes through tell_. The BackendClient holds the session itself; this class adds only the last
 * user's id, guarded by lock_. Both ways of signing in end in accept_session, which stores the
 * session in the client, and the client's notice of a changed user leads back to tell_of_user.
 */
#include "backend/session.h"

#include "backend/failure_texts.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr char someone_else[] = "The user has signed in meanwhile.";

} // namespace

Session::Session(BackendClient& client, std::function<void(const AuthChange&)> tell)
    : client_(client), tell_(std::move(tell)) {
    // The callback holds `this`, so the Session must live as long as the client may call it.
    client_.when_user_changes([this] { tell_of_user(); });
}

void Session::tell_of_user(bool has_signed_out) {
    const AuthState now = get_auth_state();
    AuthChange change{now.signed_in, now.user, has_signed_out};
    // After user A, a sign-in by B sets has_left, and one by A does not. A session that ended by
    // itself changes nothing here, so A is still remembered. With no id known, has_left stays
    // false.
    if (now.signed_in && now.user) {
        const std::lock_guard held(lock_);
        change.has_left = !last_user_.empty() && last_user_ != now.user->id;
        last_user_ = now.user->id;
    } else if (has_signed_out) {
        const std::lock_guard held(lock_);
        last_user_.clear(); // he has left already when the next one comes
    }
    // The lock is released by now, so the listener may call back into the session.
    tell_(change);
}

AuthState Session::get_auth_state() const { return {client_.is_signed_in(), client_.current_user()}; }

AuthState Session::ensure_session(std::stop_token stop) {
    if (!client_.is_signed_in()) return {};
    const auto user = client_.current_user();
    // A session whose user is not known is kept. Only a known user without an account is signed
    // out.
    if (!user || client_.has_account()) {
        tell_of_user();
        return {true, user};
    }
    sign_out(stop);
    return {};
}

AuthState Session::verify_session(std::stop_token stop) {
    // The token is noted so that a reply can be matched to it. If somebody else signs in during
    // the request, the reply speaks of the former user and is dropped.
    const auto token = client_.session_token();
    const auto response = client_.present_user().send(
        {.method = "GET", .path = "/api/auth/me", .expired = "Session expired - please sign in again."},
        stop);
    if (response && response->succeeded()) {
        const auto reply = read_reply_as<AuthResponse>(*response, "");
        if (reply && client_.session_token() == token) return {reply->success, reply->user};
    }
    return get_auth_state();
}

Result<AuthState> Session::sign_in_with_token(const std::string& access_token, std::stop_token stop) {
    const auto before = client_.session_token();
    const HttpResponse response =
        TRY(client_.send({.path = "/api/auth/google", .body = Json{{"accessToken", access_token}}}, stop));
    TRY(check_success(response, "Auth failed", Reason::told));
    const auto reply = TRY(read_reply_as<AuthResponse>(response, "Failed to parse auth response: "));
    // A stop may arrive after the reply has. Checked here, a cancelled sign-in stores nothing.
    if (stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
    // Only an account that came during the request blocks this one; an account present before it
    // may be replaced.
    if (client_.has_account() && client_.session_token() != before) return fail(someone_else);
    return accept_session(client_, reply);
}

Result<AuthState> Session::sign_in_with_handoff(const std::string& code, std::stop_token stop) {
    const HttpResponse response =
        TRY(client_.send({.path = "/api/auth/handoff/redeem", .body = Json{{"code", code}}}, stop));
    TRY(check_success(response, "Sign-in sync failed", Reason::told));
    const auto reply = TRY(read_reply_as<AuthResponse>(response, "Failed to parse auth response: "));
    // Unlike above, an account that was there before the call also blocks this one.
    if (client_.has_account()) return fail(someone_else);
    return accept_session(client_, reply);
}

void Session::sign_out(std::stop_token stop) {
    // The local session ends and is announced first, so a slow or absent backend cannot hold that
    // up. `left` still serves for the request, so its token is forgotten last.
    const UserSession left = client_.clear_session();
    tell_of_user(true);
    // Whatever comes of it: here the session is over.
    (void)left.send({.path = "/api/auth/signout", .limit = 5s}, stop);
    client_.forget_token(left);
}

AuthState accept_session(BackendClient& client, const AuthResponse& reply) {
    // Success without a token or a user counts as not granted and stores nothing, though a user in
    // the reply is still passed on.
    const bool granted = reply.success && reply.session_token && reply.user;
    if (granted) client.set_session(*reply.session_token, *reply.user);
    return {granted, reply.user};
}

Result<std::string> backend_create_handoff(const UserSession& user, std::stop_token stop) {
    const HttpResponse response = TRY(user.send({.path = "/api/auth/handoff"}, stop));
    TRY(check_success(response, "Couldn't share the sign-in"));
    const auto code = text_member(TRY(read_reply(response, "")), "code");
    if (!code) return fail("Couldn't share the sign-in.");
    return *code;
}

Result<std::string> backend_health(BackendClient& client, std::stop_token stop) {
    const HttpResponse response = TRY(client.send({.method = "GET", .path = "/api/health"}, stop));
    if (!response.succeeded()) {
        return refusal(response, fmt::format("Backend responded with HTTP {} - is {} the right URL?",
                                             response.status, client.base_url()));
    }
    // Any successful status is enough; the body is not looked at.
    return client.base_url();
}

} // namespace zizo
