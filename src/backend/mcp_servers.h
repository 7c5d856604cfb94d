#pragma once

#include "backend/backend_client.h"

#include <string>

// The list of tool servers that the user pastes into the settings.
namespace zizo {

std::string get_mcp_servers(BackendClient& client); // pretty JSON
// Takes a list, or an object of servers by name. Answers how many were saved.
Result<std::string> set_mcp_servers(BackendClient& client, const std::string& json);

} // namespace zizo
