#pragma once

#include "local-backend/endpoints.h"

#include <string>
#include <string_view>

namespace zizo {

// A message that begins with "remember" is kept, when the user allows it.
Result<> learn_from(const Call& call, std::string_view message);

// The profile and what fits the text of all that is remembered, for a model to read. May be empty.
Result<std::string> what_is_known(const Call& call, std::string_view text);

} // namespace zizo
