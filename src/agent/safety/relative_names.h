#pragma once

#include "agent/tool.h"

#include <string>
#include <vector>

namespace zizo {

// What a tool server may take for a path under a folder that only it knows: "private/pin.txt". None for our
// own tools.
std::vector<std::string> relative_names(const ToolCall& call);

} // namespace zizo
