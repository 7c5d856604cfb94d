#pragma once

#include "net/http_server.h"

#include <functional>
#include <optional>
#include <string>

namespace zizo {

// One request, out of the pieces that `read` gives; an empty one is the end. None: it is cut off, too large
// or no request at all, and gets no answer.
std::optional<ServedRequest> read_agent_api_request(const std::function<std::string()>& read);

} // namespace zizo
