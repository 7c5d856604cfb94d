#pragma once

#include "base/clock.h"
#include "base/descriptor.h"
#include "base/result.h"
#include "net/http_client.h"
#include "net/url.h"

#include <stop_token>
#include <string_view>
#include <vector>

namespace zizo {

// A line break in a header would smuggle in another one.
bool has_control_character(std::string_view text);
Result<> check_headers(const std::vector<HttpHeader>& headers);

// A bare TCP connection to where `url` points, through the proxy that the environment names for its scheme.
Result<Descriptor> connect_to(const Url& url, Milliseconds limit, std::stop_token stop);

} // namespace zizo
