#pragma once

#include "agent/safety/commands/command_line.h"

#include <string>
#include <vector>

// What programs do with a stranger's files. One that isn't known (programs.h) may run them.
namespace zizo {

// It looks at files, copies, moves, packs, compares, edits or converts them, whatever stands in these and
// beside them.
bool only_handles_files(const PlainCommand& command);

// But what such a program is told by an option to run, or a document that may run commands then:
// "--lua-filter=tidy.lua", "-I ./pack.sh", "-shell-escape thesis.tex"
std::vector<std::string> files_to_run(const PlainCommand& command);

// It may run what lies in its folder, or stands in the files that it is given: "make", "gnuplot FILE".
bool may_run_what_it_finds(const PlainCommand& command);

// python3 -m MODULE; empty: none
std::string module_of(const PlainCommand& command);

// What code takes from other files, by the words in it: import NAME, from NAME, require('NAME')
std::vector<std::string> imported_by(const std::vector<std::string>& words);

} // namespace zizo
