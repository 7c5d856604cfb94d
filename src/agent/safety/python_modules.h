#pragma once

#include "agent/origins.h"
#include "agent/safety/commands/command_line.h"

namespace zizo {

// "import csv" makes Python look for "re" too, and first of all beside its script, or where it runs. True:
// strangers' files may lie there, and nothing that the line needs, so Python can do without the folder.
bool python_has_to_pass_by(const CommandLine& line, const Origins& origins);

} // namespace zizo
