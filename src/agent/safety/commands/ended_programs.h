#pragma once

#include "agent/safety/commands/command_line.h"

#include <filesystem>
#include <string_view>

namespace zizo {

// Holds the id of the mandate for all that a command starts, also what it leaves running.
inline constexpr const char* task_variable = "ZIZO_TASK";

// Whether the line, or a script that it starts, would end a program that is the user's: it runs in a terminal
// or shows windows, and no task has started it. He may be at work there.
bool ends_program_of_the_user(const CommandLine& line);

bool is_signal(std::string_view argument); // "-9", "-HUP"

} // namespace zizo
