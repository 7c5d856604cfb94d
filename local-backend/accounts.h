#pragma once

#include "local-backend/database.h"
#include "net/http_server.h"

#include <cstdint>
#include <string>
#include <string_view>

// Who may do what: tokens are kept as hashes only.
namespace zizo {

// Shown once, to whom it is issued. The lifetime is in milliseconds.
Result<std::string> issue_token(Database& database, const std::string& account, std::string_view purpose,
                                std::int64_t lifetime);

// The id of the account whose session's token comes with the request, or a refusal.
Result<std::string> signed_in_account(Database& database, const ServedRequest& request);

std::string_view bearer_token(const ServedRequest& request);

} // namespace zizo
