#pragma once

#include "base/result.h"
#include "net/http_client.h"

#include <stop_token>
#include <string>

namespace zizo {

// The version of the newest release, as `manifest` (…/api/desktop/latest.json) tells it.
Result<std::string> update_feed_version(HttpClient& http, const std::string& manifest, std::stop_token stop);

} // namespace zizo
