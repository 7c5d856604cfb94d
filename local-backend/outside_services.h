#pragma once

#include "base/json.h"
#include "net/http_client.h"

#include <stop_token>
#include <string>
#include <string_view>

namespace zizo {

std::string environment_variable(const std::string& name); // trimmed; empty: not set

struct OutsideService {
    std::string url; // empty: nobody has named one
    std::string key{}, model{};

    // For "SEARCH" from ZIZO_SEARCH_URL, ZIZO_SEARCH_KEY and ZIZO_SEARCH_MODEL.
    static OutsideService from_environment(const std::string& name);
};

// What this server cannot do by itself.
struct OutsideServices {
    OutsideService search;        // answers GET {url}?q=…&format=json with `results`, as SearXNG does
    OutsideService transcription; // an address that ends in /v1, as for models
    OutsideService video;         // takes what the program sends and answers {"text"}
    OutsideService live;          // a WebSocket address for live sessions

    static OutsideServices from_environment();
};

// The results, each with a title, a url and a snippet.
Result<Json> search_web(HttpClient& http, const OutsideService& search, const std::string& query,
                        std::stop_token stop);

} // namespace zizo
