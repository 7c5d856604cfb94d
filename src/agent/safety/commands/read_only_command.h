#pragma once

#include "agent/safety/commands/command_line.h"
#include "base/json.h"

#include <string_view>

namespace zizo {

// Whether a line only looks at things: it is made of nothing but commands that are known to change nothing.
// Read-only mode and the questions of "Ask first" go by it.
bool is_read_only(const ReadLine& line);
bool is_read_only_command(std::string_view tool, const Json& args); // of `run_command` alone

bool only_looks(const PlainCommand& command); // the same for one of them, whatever it is redirected to

// PowerShell, which runs what stands in brackets, is only used where a call asks for it.
ReadLine::Shell shell_asked_for(const Json& args);

} // namespace zizo
