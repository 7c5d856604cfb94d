#pragma once

#include "backend/user_session.h"

namespace zizo {

// The user's question, or else the last thing that the other side said, when it asks for facts.
std::optional<std::string> web_query_for(std::string_view question, std::string_view transcript);

// A line for each of the first hits. Empty when there are none within a few seconds.
std::string web_results(const UserSession& user, const std::string& query, std::stop_token stop);

} // namespace zizo
