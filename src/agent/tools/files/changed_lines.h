#pragma once

#include "agent/outcome.h"

#include <optional>
#include <string_view>

namespace zizo {

// The fewest lines that have to be added and removed; none when telling would take too long.
std::optional<ToolOutcome::ChangedLines> line_change_counts(std::string_view before, std::string_view after);

} // namespace zizo
