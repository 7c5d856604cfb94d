#pragma once

#include "base/process.h"

#include <filesystem>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Asks git about a folder that may come from anywhere: what the repository's own settings name is not run,
// and nothing in it is written.
Result<FinishedProcess> ask_git(const std::filesystem::path& folder, const std::vector<std::string>& question,
                                Milliseconds limit, std::stop_token stop);

// A remote's address without the name and password that may stand before its host.
std::string without_credentials(std::string_view address);

} // namespace zizo
