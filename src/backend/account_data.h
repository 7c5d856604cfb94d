#pragma once

#include "backend/backend_client.h"

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>

// What belongs to the user's account: profile, memory, and the writing assistant's words and preferences.
namespace zizo {

Result<Json> backend_account_request(const UserSession& user, const std::string& method,
                                     const std::string& path, const std::optional<Json>& body,
                                     std::stop_token stop);

// The same for pages, which reach nothing else of the backend with it.
Result<Json> memory_api(const UserSession& user, const std::string& method, const std::string& path,
                        const std::optional<Json>& body, std::stop_token stop);
Result<Json> writing_api(const UserSession& user, const std::string& method, const std::string& path,
                         const std::optional<Json>& body, std::stop_token stop);

// The picture of the user's account as a data URL, since pages load nothing from elsewhere. None: he has
// none, or it cannot be had.
std::optional<std::string> account_picture(BackendClient& client, HttpClient& http, std::stop_token stop);

// Whether a browser's proof shows that it is signed in to the same account.
Result<bool> backend_link_verify(const UserSession& user, const std::string& nonce, std::int64_t exp,
                                 const std::string& proof, std::stop_token stop);

} // namespace zizo
