#pragma once

#include "backend/session.h"

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

// Signs in through the user's browser: it opens the sign-in page, which sends the browser back to a small
// server of ours with an access token.
class GoogleSignIn {
public:
    struct Options {
        std::string sign_in_page; // an OAuth 2.0 authorization endpoint
        std::string client_id;    // PELKO_AI_GOOGLE_CLIENT_ID in the environment names another one
        std::function<Result<>(const std::string& url)> open_in_browser;
        // Told after so long without an answer, again and again until it has done something about it: a
        // browser that could not start has said nothing.
        std::function<bool(const std::string& url)> still_waits = [](const std::string&) { return true; };
        Milliseconds patience = 12s;
        std::function<void()> browser_done = [] {}; // the page is not needed any more, whatever came of it
        std::uint16_t port = 8917;                  // known to the sign-in service
    };

    GoogleSignIn(Session& session, Options options);

    // Waits for the user, up to four minutes.
    Result<AuthState> start_google_signin(std::stop_token stop);
    void cancel_google_signin(); // the user does not want to sign in now

private:
    Result<std::string> access_token_from_browser(std::stop_token stop);

    Session& session_;
    Options options_;
    std::mutex lock_;
    std::optional<std::stop_source> waiting_; // until the user is signed in
};

} // namespace zizo
