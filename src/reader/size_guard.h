#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace zizo {

// Refuses what is too large to be shown.
Result<> preview_size_guard(const std::string& path);

std::unexpected<Failure> could_not_open(std::string_view path, std::string_view why);

} // namespace zizo
