#pragma once

#include "net/http_client.h"

#include <string>
#include <string_view>

namespace zizo {

inline constexpr std::string_view own_model_user_agent = "zizo-desktop";
inline constexpr Milliseconds own_model_connect_limit = 10s;

// As every request to Kaggle, the relay and the model's server is. An empty `bearer` token is not sent.
inline HttpRequest own_model_request(std::string method, std::string_view base, std::string_view path,
                                     std::string_view bearer, Milliseconds limit) {
    HttpRequest request{.method = std::move(method),
                        .url = std::string(base.substr(0, base.find_last_not_of('/') + 1)).append(path),
                        .headers = {{"User-Agent", std::string(own_model_user_agent)}},
                        .connect_limit = own_model_connect_limit,
                        .total_limit = limit};
    if (!bearer.empty()) request.headers.push_back({"Authorization", std::string("Bearer ").append(bearer)});
    return request;
}

} // namespace zizo
