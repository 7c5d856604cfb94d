#pragma once

#include "shell/shell.h"

#include <vector>

namespace zizo {

// Our five windows. All of them float above other windows and draw their own frame.
std::vector<WindowSpec> window_table();

} // namespace zizo
