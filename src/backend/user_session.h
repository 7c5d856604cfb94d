#pragma once

#include "base/clock.h"
#include "base/json.h"
#include "base/result.h"
#include "net/http_client.h"

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

class BackendClient; // backend/backend_client.h

// One request to the backend. The defaults are what most of them want.
struct BackendRequest {
    std::string method = "POST";
    std::string path; // appended to the base address as it stands
    std::optional<Json> body{};
    std::string_view written_body{}; // instead: JSON text, which is not copied
    Milliseconds limit = 65s;
    std::vector<HttpHeader> headers{};
    // The answer when its user is not signed in; nothing is sent then.
    std::string_view signed_out = "Not signed in";
    // The answer to a 401, which then ends the session; empty: it is a status like others.
    std::string_view expired{};
};

// A user at this program, from his sign-in until he signs out or another signs in. Whatever is begun for him
// keeps this, and nothing is sent in a user's name without it: it goes out as him or not at all. Copies are
// the same session. From any thread, the window's too unless said otherwise.
//
// When the backend no longer takes its token the session goes on, and sends again once he has signed in anew.
// What is begun before anybody has signed in belongs to him who does so next.
class UserSession {
public:
    bool has_left() const { return until_he_leaves().stop_requested(); }
    std::stop_token until_he_leaves() const;

    // Not from the window's thread: the first look may wait for the desktop's key ring.
    bool is_signed_in() const;
    std::string user_id() const; // empty: it is not known yet

    // Any status but an `expired` 401 is an answer. A failure is worded by backend_network_error_text().
    Result<HttpResponse> send(const BackendRequest& request, std::stop_token stop) const;
    // The body of a success goes to `on_piece` as it comes, any other into the response. The limit is for
    // each piece.
    Result<HttpResponse> stream(const BackendRequest& request, const HttpClient::OnPiece& on_piece,
                                std::stop_token stop) const;

private:
    friend class BackendClient;
    struct Account;
    std::optional<std::string> token() const;
    UserSession(BackendClient& client, std::shared_ptr<Account> account)
        : client_(&client), account_(std::move(account)) {}

    BackendClient* client_;
    std::shared_ptr<Account> account_;
};

} // namespace zizo
