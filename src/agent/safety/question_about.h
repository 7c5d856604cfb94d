#pragma once

#include "agent/safety/confirmations.h"
#include "agent/tool.h"

#include <string>
#include <string_view>

namespace zizo {

// What the user is asked about a call: all that it would do. `tool` is what the question names it, `risk` the
// reason, if there is one.
Question question_about(const ToolCallContext& context, const std::string& tool, const ToolCall& call,
                        std::string_view risk);

} // namespace zizo
