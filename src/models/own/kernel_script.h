#pragma once

#include "models/own/config.h"
#include "models/own/outside.h"

namespace zizo {

// kernel_script.py as it runs on Kaggle: for these settings, and telling its progress on that topic of the
// relay. It holds the access key and the token of the model hub.
std::string kaggle_kernel_script(const ResearchConfig& config, const OwnModelAddresses& addresses,
                                 std::string_view topic);

} // namespace zizo
