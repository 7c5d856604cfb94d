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

// What it takes from other files, by its words: import NAME, from NAME, require('NAME')
std::vector<std::string> imported_by(const std::vector<std::string>& words);

// The texts in quotes of a program in Python, if it can start others or, if that matters, write them into
// files: any may be a command.
std::string texts_that_python_may_run(std::string_view code, bool keeps_what_it_writes);

} // namespace zizo
