// OAuth 2.0 sign-in with a loopback redirect.
#include "backend/google_sign_in.h"

#include "backend/failure_texts.h"
#include "base/encoding.h"
#include "base/text.h"
#include "base/waiting.h"
#include "net/http_server.h"
#include "net/whose_socket.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

namespace zizo {

namespace {

// This is a fmt format string, so the braces of the CSS are doubled to come out single, and the
// two plain {} take the title and then the content. A single brace added to the styles would be
// read as a placeholder.
constexpr std::string_view page = R"(<!doctype html>
<html><head><meta charset="utf-8"><title>{}</title><style>
:root {{ color-scheme: light dark; --bench: #e8ecee; --plate: #fcfdfd; --ink: #12181c; --ink-2: #46525a; }}
@media (prefers-color-scheme: dark) {{
  :root {{ --bench: #1c2125; --plate: #15191c; --ink: #e4e9ec; --ink-2: #a9b4bb; }}
}}
body {{ margin: 0; min-height: 100vh; display: grid; place-items: center; background: var(--bench);
       color: var(--ink); font: 15px/23px "Sofia Sans", "Noto Sans", system-ui, sans-serif; }}
main {{ width: 320px; padding: 32px; border-radius: 10px; background: var(--plate);
       box-shadow: inset 0 0 0 1px #8884; }}
h1 {{ margin: 0 0 4px; font-size: 20px; line-height: 26px; font-weight: 650; }}
p {{ margin: 0; color: var(--ink-2); }}
svg {{ display: block; width: 48px; margin-bottom: 20px; fill: none; stroke: currentColor; }}
</style></head><body><main>
<svg viewBox="0 0 20 20" aria-hidden="true"><circle cx="10" cy="10" r="9" stroke-width=".6"/>
<path d="M7.8 7.7v2.6M12.2 7.7v2.6" stroke-width="1.7" stroke-linecap="round"/></svg>
{}</main></body></html>
)";

constexpr std::string_view no_response = "no_response";

// The service puts the token behind the "#", which browsers keep to themselves.
std::string forwarding_page() {
    // The fragment never reaches a server, so this script asks again with the fragment as the
    // query: "/callback/#access_token=a&state=b" becomes "/finish?access_token=a&state=b". Without
    // a fragment it passes on the query, and with neither it reports the error that finish lets
    // through without a state. location.replace also drops the callback address from the tab's
    // history.
    constexpr std::string_view script = R"(<p>Finishing sign-in…</p><script>
location.replace("/finish?" + (location.hash.slice(1) || location.search.slice(1) || "error={}"));
</script>)";
    // The inner call fills in the error name first. What is inserted into the page is not parsed
    // for placeholders again, so braces in the content do no harm.
    return fmt::format(page, "Zuze Vuvurar - Signing in…", fmt::format(script, no_response));
}

// A token must not stay in the address bar and the browser's history.
std::string last_page(std::string_view title, std::string_view content) {
    // After the script has run, the address is "/finish" without a query. A reload then gets the
    // 404 of access_token_from_browser, as only "/finish?" is served there.
    return fmt::format(
        page, title,
        fmt::format(R"(<script>history.replaceState(null, "", "/finish");</script>{})", content));
}

std::string signed_in_page() {
    return last_page(
        "Zuze Vuvurar - Signed in",
        "<h1>Signed in to Zuze Vuvurar</h1><p>You can close this tab and return to the app.</p>");
}

// The reason goes into the HTML unescaped, so it must be one of our own fixed texts. finish passes
// a literal or what reason_in returns.
std::string failure_page(std::string_view reason) {
    return last_page(
        "Zuze Vuvurar - Sign-in failed",
        fmt::format("<h1>Sign-in failed</h1><p>{}</p><p>Return to Zuze Vuvurar and try again.</p>", reason));
}

ServedResponse html(std::string body, int status = 200) {
    ServedResponse response;
    response.status = status;
    response.body = std::move(body);
    response.content_type = "text/html; charset=utf-8";
    // The address of a "/finish?" page can hold the token. "no-store" keeps the response out of
    // caches, and "no-referrer" keeps the address out of requests that the page leads to.
    response.headers = {{"Cache-Control", "no-store"}, {"Referrer-Policy", "no-referrer"}};
    return response;
}

using TokenAnswer = OneAnswer<Result<std::string>>;

// As the sign-in service names it, but no text that others could have put there.
std::string_view reason_in(const ServedRequest& request) {
    // The result points into this table or to a literal, never into the request, so it may outlive
    // the request. "error=access_denied" gives "access_denied", while an unlisted or missing error
    // gives "no token returned".
    static constexpr std::string_view known[] = {
        "access_denied", "invalid_request",         "invalid_scope",       no_response,
        "server_error",  "temporarily_unavailable", "unauthorized_client", "unsupported_response_type"};
    const auto reason = std::ranges::find(known, request.query("error").value_or(""));
    return reason == std::end(known) ? "no token returned" : *reason;
}

// What the browser brings back from the sign-in service. Any page can send it here, but only the service
// knows the state; our own forwarding page has none when nothing came with it.
ServedResponse finish(const ServedRequest& request, const std::string& expected_state,
                      const TokenAnswer::Sender& answer) {
    // The comparison takes no less time for an early mismatch, so timing tells nothing about the
    // expected state. A missing state is compared as an empty text.
    const bool has_state = equal_in_constant_time(request.query("state").value_or(""), expected_state);
    // The whole target must equal the one exception, so nothing can be added to it. On a mismatch
    // only the browser gets a reply: nothing is sent to the waiting sign-in, which goes on waiting
    // for the real redirect.
    if (!has_state && request.target != fmt::format("/finish?error={}", no_response))
        return html(failure_page("sign-in request did not match"));
    if (const auto token = request.query("access_token"); token && has_state) {
        answer.send(*token);
        return html(signed_in_page());
    }
    const std::string_view reason = reason_in(request);
    // This ends the wait at once with a failure, so that the app need not run into the timeout
    // after the user has declined.
    answer.send(fail(fmt::format("Google sign-in failed: {}", reason)));
    return html(failure_page(reason));
}

} // namespace

GoogleSignIn::GoogleSignIn(Session& session, Options options)
    : session_(session), options_(std::move(options)) {}

Result<AuthState> GoogleSignIn::start_google_signin(std::stop_token stop) {
    // Two things can end the wait, the caller's token and cancel_google_signin, and both come
    // together in this one source.
    std::stop_source given_up;
    {
        // The lock covers only the check and the entry, not the wait itself. Otherwise
        // cancel_google_signin would block until the sign-in was over.
        const std::lock_guard held(lock_);
        if (waiting_) {
            return fail(
                "A Google sign-in is already in progress - finish it in your browser or wait a moment.");
        }
        // Copies of a stop_source share one state, so a stop requested through waiting_ reaches
        // the tokens taken from given_up.
        waiting_ = given_up;
    }
    // If stop has been requested already, the callback runs right here and the wait below ends
    // early.
    const std::stop_callback at_the_end(stop, [&] { given_up.request_stop(); });
    const auto access_token = access_token_from_browser(given_up.get_token());
    options_.browser_done();
    // waiting_ is still set during this exchange, so it can be cancelled too, and a second sign-in
    // is refused until it is over.
    auto signed_in = access_token ? session_.sign_in_with_token(*access_token, given_up.get_token())
                                  : std::unexpected(access_token.error());
    const std::lock_guard held(lock_);
    waiting_.reset();
    return signed_in;
}

void GoogleSignIn::cancel_google_signin() {
    // The source is copied so that request_stop runs without the lock. It calls the registered
    // stop callbacks on this thread, and one that needed lock_ would hang. With no sign-in under
    // way nothing happens.
    std::optional<std::stop_source> waiting;
    {
        const std::lock_guard held(lock_);
        waiting = waiting_;
    }
    if (waiting) waiting->request_stop();
}

Result<std::string> GoogleSignIn::access_token_from_browser(std::stop_token stop) {
    if (leads_to_another_user(options_.sign_in_page))
        return fail(backend_network_error_text({"", FailureKind::unreachable}, true));
    const std::string redirect = fmt::format("http://127.0.0.1:{}/callback/", options_.port);
    // A fresh state for each attempt ties the redirect to it, so the answer to an earlier attempt
    // does not match.
    const std::string state = random_uuid();
    TokenAnswer token;
    // The handler refers to state, which is declared before the server and so outlives it. Copies
    // of the handler share one sender through the shared_ptr.
    const auto serve = [&, answer = std::make_shared<TokenAnswer::Sender>(token.sender())](
                           const ServedRequest& request, std::stop_token) {
        if (request.target.starts_with("/callback")) return html(forwarding_page());
        if (request.target.starts_with("/finish?")) return finish(request, state, *answer);
        return html("Not found", 404);
    };
    // The server listens before the browser is opened, so even an immediate redirect finds it.
    const auto server = HttpServer::listen(options_.port, serve);
    if (!server) {
        return fail(fmt::format("Couldn't listen on 127.0.0.1:{} for the sign-in redirect: {}", options_.port,
                                server.error().sentence));
    }
    const char* other_id = std::getenv("PELKO_AI_GOOGLE_CLIENT_ID");
    // A variable that is unset, blank or not valid UTF-8 leaves the built-in client id in use.
    const bool is_given = other_id && is_valid_utf8(other_id) && !is_blank(other_id);
    // "response_type=token" makes the service return the token in the fragment, which is why
    // forwarding_page is needed. The parts with reserved characters are percent-encoded; a UUID
    // has none.
    const std::string address = fmt::format(
        "{}?client_id={}&response_type=token&redirect_uri={}&scope={}&prompt=select_account&state={}",
        options_.sign_in_page, percent_encode(is_given ? other_id : options_.client_id),
        percent_encode(redirect), percent_encode("openid email profile"), state);
    if (const auto opened = options_.open_in_browser(address); !opened)
        return fail("Couldn't open your browser for sign-in: " + opened.error().sentence);
    // With the default patience still_waits is called after about 12, 24, 36 seconds and so on,
    // until it returns true. On return the jthread is stopped and joined before address goes away,
    // so a still_waits that blocks also delays the return.
    const std::jthread reminder([&](std::stop_token over) {
        while (system_clock().sleep(options_.patience, over))
            if (options_.still_waits(address)) return;
    });

    auto answer = token.wait(240s, stop);
    // An answer here means only that the browser came back. It may itself be the failure that
    // finish sent.
    if (answer) return std::move(*answer);
    if (answer.error() == TokenAnswer::Missing::stopped) return fail("Stopped.", FailureKind::stopped);
    return fail(
        fmt::format(
            "Timed out waiting for Google sign-in. If the browser showed a 'redirect_uri_mismatch' "
            "error, add {} to the OAuth client's Authorized redirect URIs in Google Cloud Console - or "
            "use the manual token option instead.",
            redirect),
        FailureKind::timed_out);
}

} // namespace zizo
