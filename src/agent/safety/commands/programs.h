#pragma once

#include "agent/safety/commands/command_line.h"

#include <string>
#include <string_view>
#include <vector>

// What is known of programs. Each stands in one row of the table in programs.cpp, and whoever has to know
// what a command does asks here.
namespace zizo {

enum Does : unsigned {
    prints = 1 << 0,               // it reads and prints
    handles_files = 1 << 1,        // it looks at files, copies, moves, packs, edits or converts them,
    runs_given = 1 << 2,           // or runs the code that it is given, whatever lies beside that
    edits_in_place = 1 << 3,       // the files that it names
    takes_folders = 1 << 4,        // with all that lies in them,
    takes_folders_with_r = 1 << 5, // or only with "-r"
    says_no = 1 << 6,              // it ends with 1 when something isn't there or not the same
    fetches = 1 << 7,              // from an address that it is given
    fetches_projects = 1 << 8,     // to work on, or what these need
    connects = 1 << 9,             // to another computer, and sends there what it reads
    reads_commands = 1 << 10,      // as a shell does
    interprets = 1 << 11,          // a language of its own
    shows_shell = 1 << 12,         // in a window, or starts what it is given there
};
bool does(std::string_view program, unsigned any_of_these);

// Whether it does no more than look at things and tell of them, whatever it is redirected to, also by its
// options: `sort -o` writes a file.
bool only_looks(const PlainCommand& command);
// Likewise, and safe to run unasked: whatever those words are that show themselves later, and without the
// code of a project, as `npm ls` reads it.
bool surely_only_looks(const PlainCommand& command);
// The same for a whole line, made of nothing but the few programs that read-only mode and the questions of
// "Ask first" let pass.
bool is_read_only(const ReadLine& line);

bool edits_its_files(const PlainCommand& command); // in place

// It looks at files, copies, moves, packs, compares, edits or converts them, whatever a stranger has put into
// these and beside them.
bool only_handles_files(const PlainCommand& command);
// But what such a program is told by an option to run, or a document that may run commands then:
// "--lua-filter=tidy.lua", "-I ./pack.sh", "-shell-escape thesis.tex"
std::vector<std::string> files_to_run(const PlainCommand& command);

// It may run what lies in its folder, or stands in the files that it is given: "make", "gnuplot FILE". One
// that isn't known may, too.
bool may_run_what_it_finds(const PlainCommand& command);

// python3 -m MODULE; empty: none
std::string module_of(const PlainCommand& command);

} // namespace zizo
