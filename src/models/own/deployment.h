#pragma once

#include "models/own/outside.h"
#include "models/own/server.h"

#include <functional>

namespace zizo {

struct DeployedServer {
    std::string url;
    std::uint32_t context = 0; // its window in tokens, when it has told it
    ProbedModel model{};
};

struct DeploymentServices {
    HttpClient& http;
    const OwnModelAddresses& addresses;
    Clock& clock;
    std::function<void(std::string)> log; // a line for the user
};

// Pushes the kernel script to Kaggle and follows it on the relay (ntfy) until its server answers, which takes
// some ten minutes. A stop ends our wait, not the notebook: that ends when nobody uses it.
Result<DeployedServer> kaggle_deploy(const DeploymentServices& services, const ResearchConfig& config,
                                     std::stop_token stop);

} // namespace zizo
