#pragma once

#include "base/process.h"

#include <filesystem>
#include <optional>
#include <string>

namespace zizo {

struct OwnBackend {
    ChildProcess process; // ends with us, however we end
    std::string url;      // it takes another port when another user's copy has the usual one
    std::string remark;   // for the user, about its start; mostly empty
};

// An installed copy that was built for the local backend brings it along. Returns when that answers, or has
// found that another one of this user does. In a build folder ./run starts it.
std::optional<OwnBackend> start_own_backend(const std::filesystem::path& state_folder);

} // namespace zizo
