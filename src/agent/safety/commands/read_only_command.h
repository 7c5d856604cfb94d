#pragma once

#include "base/json.h"

#include <string_view>

namespace zizo {

// Whether a call only looks at things: a `run_command` made of nothing but commands that are known to change
// nothing.
bool is_read_only_command(std::string_view tool, const Json& args);

} // namespace zizo
