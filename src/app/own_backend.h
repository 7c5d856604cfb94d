#pragma once

#include "base/process.h"

#include <filesystem>
#include <optional>

namespace zizo {

// An installed copy that was built for the local backend brings it along. Returns when that answers, or has
// found that another one does; it ends with us, however we end. In a build folder ./run starts it.
std::optional<ChildProcess> start_own_backend(const std::filesystem::path& state_folder);

} // namespace zizo
