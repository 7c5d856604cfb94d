#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// What can be told of a program in Python, JavaScript and the like without knowing its language.
struct ProgramText {
    std::vector<std::string> words; // names and paths, in their order
    std::vector<std::string>
        deleted_trees; // as a shell would name them; "$…" when it only shows itself later
    std::vector<std::string> deleted_files; // "folder/*", where it deletes what it has found in a folder
    std::vector<std::string> shell_lines;   // what it hands to a shell
};

ProgramText read_program_text(std::string_view text);

// Python without what only looks like a command: its variables and operators, and its sentences unless it can
// start programs or, if that matters, write them into files.
std::string python_without_data(std::string_view code, bool keeps_what_it_writes);

} // namespace zizo
