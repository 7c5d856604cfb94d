#pragma once

#include "base/process.h"

#include <filesystem>
#include <stop_token>

namespace zizo {

struct GitEnvironment {
    Environment variables;
    bool leaves_programs_out = false; // so git may tell other differences than the user sees
};

// With these variables git only looks: it runs no program that the settings of the folder's repository or of
// its submodules name, which may come from anywhere. Those of the user's own settings stay. Fails when the
// settings can't be read in time.
Result<GitEnvironment> git_environment(const std::filesystem::path& folder, Milliseconds limit,
                                       std::stop_token stop);

} // namespace zizo
