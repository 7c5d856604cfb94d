#pragma once

#include "base/process.h"

#include <filesystem>
#include <map>
#include <stop_token>
#include <string>

namespace zizo {

using GitSettings = std::map<std::string, std::string>; // "core.fsmonitor": "false"

// They override every file of settings, also for the commands that git itself starts. With them it takes no
// lock, asks nothing and fetches nothing.
Environment git_variables(const GitSettings& settings);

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
