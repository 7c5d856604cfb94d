#pragma once

#include "base/json.h"

#include <string_view>

namespace zizo {

// The arguments as the tool declares them, whatever else a model calls them ("file_path" for "path") or
// writes them as ("30" for 30). What cannot be repaired stays as it is.
Json check_tool_args(std::string_view tool, Json args);

} // namespace zizo
