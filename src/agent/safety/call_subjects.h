#pragma once

#include "agent/tool.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace zizo {

bool runs_commands(const ToolCall& call); // its subject is a command line

std::filesystem::path call_folder(const ToolCall& call); // where it runs

// What a desktop may run when it opens the starter (a ".desktop" file) that a call names.
std::string command_of_starter(const ToolCall& call);

// What the arguments of somebody else's tool give to a shell, if it has one: all that is called a command.
std::vector<std::string> lines_for_a_shell(const Json& args);

// The same thing under its other names, so that no spelling slips past a rule: links followed, "~" written
// out, quotes and escapes of a shell gone, every command and file of a command line by itself.
struct OtherNames {
    std::vector<std::string> names{};
    std::vector<std::filesystem::path> paths{}; // absolute
    std::vector<std::filesystem::path> trees{}; // folders of which a command takes all that lies in them
    bool are_of_a_command = false;
    bool are_too_many = false; // its wildcards were not followed to their end
};
const OtherNames& other_names(const ToolCall& call);

} // namespace zizo
