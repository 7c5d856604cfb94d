#pragma once

#include "base/json.h"

#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// What usually helps when a tool fails like that. For the model, beside the failure.
std::optional<std::string> hint_for(std::string_view tool, const Json& result);

} // namespace zizo
