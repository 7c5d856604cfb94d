#pragma once

#include "agent/safety/commands/command_line.h"

#include <string>

// Much of a command line never runs: a commit message, what is searched for, a here-document.
namespace zizo {

bool is_message(const PlainCommand& command, std::size_t argument); // git commit -m MESSAGE

// What goes into a file that somebody may run later: a script, a Makefile, the shell's own settings.
enum class WrittenCode { is_data, stays };

// The same line with what is surely data blanked out, for the rules that look at text. Whatever is not sure
// stays as it is written, and so does all of a line that can't be followed.
std::string without_data(const ReadLine& line, WrittenCode written_code);

} // namespace zizo
