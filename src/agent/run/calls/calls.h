#pragma once

#include "agent/run/run.h"

#include <optional>
#include <vector>

namespace zizo {

// Carries out what the model asked for in one reply, one call after the other, and puts the results into the
// conversation. An end when the run was stopped on the way or leads nowhere any more.
std::optional<RunEnd> carry_out_calls(Run& run, const std::vector<ToolCall>& calls);

} // namespace zizo
