#pragma once

#include "agent/catalogue.h"
#include "base/json.h"
#include "base/result.h"

namespace zizo {

// The arguments as the tool declares them, whatever else a model calls them ("file_path" for "path") or
// writes them as ("30" for 30). What cannot be repaired stays as it is.
Json check_tool_args(const ToolRecord& tool, Json args);

// A missing text would be taken for an empty one, and replace what the user has. Somebody else's tool judges
// its arguments itself.
Result<> refuse_missing_texts(const ToolRecord& tool, const Json& args);

} // namespace zizo
