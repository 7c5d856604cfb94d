#pragma once

#include "base/result.h"

#include <span>
#include <string>
#include <string_view>

namespace zizo {

// The older Office formats keep their parts in a small file system inside one file. This takes out the first
// stream that has one of these names. Nothing in Debian reads it without a desktop's libraries around it.
Result<std::string> read_compound_stream(std::string_view file, std::span<const std::string_view> names);

} // namespace zizo
