#pragma once

#include "agent/origins.h"
#include "agent/safety/commands/command_line.h"
#include "agent/tool.h"

#include <optional>
#include <string>
#include <vector>

// A stranger's file is no danger as long as nobody starts it, and models do that in another call than the one
// that has downloaded it.
namespace zizo {

// From where the code comes that a call would run, none twice: a downloaded script, a program that was
// unpacked, the build of such a project. What has come from nowhere else doesn't count.
std::vector<std::string> sources_of_code_in(const ToolCall& call, const Origins& origins);

// "import csv" makes Python look for "re" too, and first of all beside its script, or where it runs. True:
// strangers' files may lie there, and nothing that the line needs, so Python can do without the folder.
bool python_has_to_pass_by(const ReadLine& line, const Origins& origins);

// From where that comes which a command line leaves on the disk: the address that it names, or the source of
// a file that it works with.
std::optional<Arrival> arrival_by_command(const CommandLine& line, const Origins& origins);

// The files whose text stands in the line itself: the model has written them.
std::vector<std::filesystem::path> files_written_in(const CommandLine& line);

} // namespace zizo
