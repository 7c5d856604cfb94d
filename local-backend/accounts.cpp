/*
 * Issues, looks up and redeems the tokens that tell whose call it is, and serves the account
 * endpoints built on them. A token is stored with an account, a purpose and an expiry. One for
 * "sign-in" or "hand-off" is traded once, through `redeem_for_session`, for a "session" token,
 * which later requests bring in their Authorization header and `signed_in_account` turns back into
 * the account. The table at the end says which endpoints need such a session.
 */
#include "local-backend/accounts.h"

#include "backend/session.h"
#include "base/encoding.h"
#include "base/text.h"
#include "local-backend/endpoints.h"

#include <fmt/format.h>

namespace zizo {

namespace {

// Both are in milliseconds. `never` is compared as it stands in `issue_token` and must not be
// added to a time.
constexpr std::int64_t never = INT64_MAX, five_minutes = 300'000;

// Issuing and looking up must use this same form, since a row is found only by hashing the token
// again.
std::string stored_form(std::string_view token) { return hex_encode(sha256(token)); }

// For one use: whoever brings it here again gets nothing.
Result<std::string> redeem(Database& database, std::string_view purpose, std::string_view token) {
    // Finding and deleting are one statement, so of two callers with the same token only one gets
    // the row. The purpose is part of the match: a hand-off code brought as a sign-in finds
    // nothing and isn't used up.
    const Json rows =
        TRY(database.run("DELETE FROM token WHERE hash = ? AND purpose = ? RETURNING account, expires",
                         {stored_form(token), purpose}));
    // An expired token is gone from the table by now too. Unknown, used and expired ones get the
    // same answer.
    if (rows.empty() || rows[0]["expires"] < system_clock().unix_milliseconds())
        return refuse(401, "This sign-in is no longer valid. Please sign in again.");
    return rows[0]["account"].get<std::string>();
}

// An account without a row gives a JSON null, not a failure.
Result<Json> user(Database& database, const std::string& account) {
    const Json rows = TRY(database.run("SELECT id, name FROM account WHERE id = ?", {account}));
    return rows.empty() ? Json() : rows[0];
}

Result<Json> new_session(const Call& call, const std::string& account) {
    const auto token = TRY(issue_token(call.database(), account, "session", never));
    const auto who = TRY(user(call.database(), account));
    return Json{{"success", true}, {"sessionToken", token}, {"user", who}};
}

// `key` names the member of the body that holds the token and also stands in the refusal, as in
// "The code is missing." The token is redeemed before the session is made, so a refused one leaves
// no session behind.
Result<Json> redeem_for_session(const Call& call, std::string_view purpose, std::string_view key) {
    const auto token = text_member(call.body, key);
    if (!token) return refuse(400, fmt::format("The {} is missing.", key));
    return new_session(call, TRY(redeem(call.database(), purpose, *token)));
}

// ---- Endpoints

Result<Json> health(const Call&) { return Json{{"ok", true}}; }

Result<Json> sign_in(const Call& call) { return redeem_for_session(call, "sign-in", "accessToken"); }

Result<Json> who_is_signed_in(const Call& call) {
    const auto who = TRY(user(call.database(), call.account));
    return Json{{"success", true}, {"user", who}};
}

Result<Json> sign_out(const Call& call) {
    // Only the session that asks ends; others of the account go on.
    TRY(call.database().run("DELETE FROM token WHERE hash = ?", {stored_form(bearer_token(call.request))}));
    return Json{{"success", true}};
}

// A signed-in program hands its account to another one of the same user.
Result<Json> hand_off(const Call& call) {
    // Issued at 1,000,000 ms, the code is good up to and including 1,300,000 ms.
    const auto code = TRY(issue_token(call.database(), call.account, "hand-off", five_minutes));
    return Json{{"code", code}};
}

Result<Json> redeem_hand_off(const Call& call) { return redeem_for_session(call, "hand-off", "code"); }

// A browser proves that it is signed in to the same account, without showing its session token T, by
// hex(sha256("{hex(sha256(T))}:{nonce}:{exp}")), exp being the second until which that holds.
Result<Json> verify_link(const Call& call) {
    // What is missing becomes an empty text or 0 and leads to `ok: false` below, not to a refusal.
    const std::string nonce = text_member(call.body, "nonce").value_or("");
    const std::string proof = text_member(call.body, "proof").value_or("");
    const std::int64_t until = integer_member(call.body, "exp").value_or(0);
    bool proved = false;
    const Json sessions = TRY(call.database().run(
        "SELECT hash FROM token WHERE account = ? AND purpose = 'session'", {call.account}));
    // The proof doesn't say which session it is for, so each one is tried. The loop doesn't stop
    // at a match, so its length doesn't tell which one it was.
    for (const Json& session : sessions) {
        // The stored hash is already hex(sha256(T)), so the proof can be computed here without
        // knowing T.
        const std::string expected = hex_encode(
            sha256(fmt::format("{}:{}:{}", session["hash"].get_ref<const std::string&>(), nonce, until)));
        proved |= equal_in_constant_time(proof, expected);
    }
    // `until` is in seconds and the clock in milliseconds: an `exp` of 5 holds until 5,999 ms.
    return Json{{"ok", proved && !nonce.empty() && until >= system_clock().unix_milliseconds() / 1000}};
}

// Nobody counts here how the program is used.
Result<Json> take_usage_events(const Call&) { return Json{{"success", true}}; }

Result<Json> newest_release(const Call& call) { return Json{{"version", call.services.version}}; }

} // namespace

// "Bearer abc" gives "abc". Without the header, or with the scheme written otherwise, even as
// "bearer", the result is empty.
std::string_view bearer_token(const ServedRequest& request) {
    constexpr std::string_view scheme = "Bearer ";
    const std::string_view value = request.header("authorization").value_or("");
    return value.starts_with(scheme) ? value.substr(scheme.size()) : std::string_view();
}

Result<std::string> issue_token(Database& database, const std::string& account, std::string_view purpose,
                                std::int64_t lifetime) {
    const std::int64_t now = system_clock().unix_milliseconds();
    const std::string token = hex_encode(random_bytes(32));
    // Each new token sweeps out the expired ones of all accounts; those that never expire stay, as
    // no time is past INT64_MAX.
    TRY(database.run("DELETE FROM token WHERE expires < ?", {now}));
    // Adding the time to `never` would overflow, so it is stored unchanged.
    TRY(database.run("INSERT INTO token (hash, account, purpose, expires) VALUES (?, ?, ?, ?)",
                     {stored_form(token), account, purpose, lifetime == never ? never : now + lifetime}));
    return token;
}

Result<std::string> signed_in_account(Database& database, const ServedRequest& request) {
    // The purpose keeps a sign-in token or a hand-off code from passing as a session.
    const Json rows = TRY(database.run("SELECT account FROM token WHERE hash = ? AND purpose = 'session'",
                                       {stored_form(bearer_token(request))}));
    if (rows.empty()) return refuse(401, "Please sign in again.");
    return rows[0]["account"].get<std::string>();
}

std::vector<Endpoint> account_endpoints() {
    return {
        {"GET", "/api/health", For::everybody, health},
        {"POST", "/api/auth/google", For::everybody, sign_in},
        {"GET", "/api/auth/me", For::signed_in, who_is_signed_in},
        {"POST", "/api/auth/signout", For::signed_in, sign_out},
        {"POST", "/api/auth/handoff", For::signed_in, hand_off},
        {"POST", "/api/auth/handoff/redeem", For::everybody, redeem_hand_off},
        {"POST", "/api/auth/link/verify", For::signed_in, verify_link},
        {"POST", "/api/analytics/collect", For::everybody, take_usage_events},
        {"GET", "/api/desktop/latest.json", For::everybody, newest_release},
    };
}

} // namespace zizo
