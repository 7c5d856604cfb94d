#pragma once

#include "agent/safety/commands/shell_line.h"

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace zizo {

// What the files of a project have a program run: `npm run clean`, `make stop`.
struct ProjectScript {
    std::filesystem::path file;
    std::string lines; // for a shell that works where the file lies
};
std::optional<ProjectScript> project_script(std::string_view program, std::span<const ShellWord> arguments,
                                            const std::filesystem::path& folder);

} // namespace zizo
