#pragma once

#include "agent/safety/commands/command_line.h"

#include <string>

// Much of a command line never runs: a commit message, what is searched for, a here-document.
namespace zizo {

// What goes into a file that somebody may run later: a script, a Makefile, the shell's own settings.
enum class WrittenCode { is_data, stays };

// The same line with what is surely data blanked out, for the rules that look at text. Whatever is not sure
// stays as it is written, and so does all of a line that can't be followed.
std::string without_data(const ReadLine& line, WrittenCode written_code);

// Whether all of its programs are known to change no file by themselves, and to start no other.
bool only_reads_and_prints(const ReadLine& line);

} // namespace zizo
