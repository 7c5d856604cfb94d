#pragma once

#include "backend/session.h"

#include <atomic>
#include <cstdint>
#include <functional>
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
        std::function<void()> signed_in = [] {}; // after the backend has answered, whatever it said
        std::uint16_t port = 8917;               // known to the sign-in service
    };

    GoogleSignIn(Session& session, Options options);

    // Waits for the user, up to four minutes.
    Result<AuthState> start_google_signin(std::stop_token stop);

private:
    Result<std::string> access_token_from_browser(std::stop_token stop);

    Session& session_;
    Options options_;
    std::atomic<bool> in_progress_ = false;
};

} // namespace zizo
