#pragma once

#include "agent/safety/commands/command_line.h"

#include <filesystem>
#include <optional>
#include <string>

namespace zizo {

// "tar czf a.tgz *" where a file is called "--checkpoint-action=exec=sh run.sh": the program takes that for
// an option, as it may take "@list" for a list of files, and "run.sh |" for a command. Whoever named the
// files then says what it does.
struct NameAsOption {
    std::string pattern; // as it stands in the line
    std::filesystem::path file;
};
std::optional<NameAsOption> name_taken_for_option(const ReadLine& line);

} // namespace zizo
