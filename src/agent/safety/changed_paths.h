#pragma once

#include "agent/changed_path.h"
#include "agent/tool.h"

#include <vector>

namespace zizo {

// Which files and folders a call replaces, changes, moves or deletes, as far as that can be read: from the
// tool's record, or from its command line. None twice.
const std::vector<ChangedPath>& paths_changed_by(const ToolCall& call);

} // namespace zizo
