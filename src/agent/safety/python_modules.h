#pragma once

#include "agent/origins.h"

#include <filesystem>
#include <string_view>

namespace zizo {

// "import csv" makes Python look for "re" too, and first of all beside its script, or where it runs. True:
// strangers' files may lie there, and nothing that the line needs, so Python can do without the folder.
bool python_has_to_pass_by(std::string_view line, const std::filesystem::path& folder,
                           const Origins& origins);

} // namespace zizo
