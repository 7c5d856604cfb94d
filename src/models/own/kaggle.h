#pragma once

#include "base/json.h"
#include "models/own/config.h"
#include "net/http_client.h"

#include <stop_token>
#include <string>
#include <string_view>

// The Kaggle API, as far as it is about notebooks ("kernels").
namespace zizo {

struct KernelStatus {
    std::string status; // in lower case; "not_found" when there is no such notebook
    std::string failure_message{};

    bool is(std::string_view word) const; // whether Kaggle writes CANCEL_ACKNOWLEDGED or cancelAcknowledged
    bool has_ended() const;
};

// For the account and the notebook of these settings.
class KaggleAccount {
public:
    KaggleAccount(HttpClient& http, std::string address, ResearchConfig config)
        : http_(http), address_(std::move(address)), config_(std::move(config)) {}

    Result<std::string> kaggle_detect_username(std::stop_token stop) const;
    Result<KernelStatus> kaggle_kernel_status(std::stop_token stop) const;
    // Starts the script in a private notebook with a GPU. Gives what Kaggle calls that.
    Result<std::string> push(std::string_view script, std::stop_token stop) const;

private:
    Result<Json> kaggle_get_json(std::string_view path, std::stop_token stop) const;
    Result<std::string> send(const HttpRequest& request, std::stop_token stop) const;

    HttpClient& http_;
    const std::string address_;
    const ResearchConfig config_;
};

} // namespace zizo
