#pragma once

#include "agent/safety/commands/command_line.h"

#include <optional>
#include <string_view>

// What command_safety has to know of this system's own programs, beyond the rules that hold everywhere. A new
// question before a command is a row of its table.
namespace zizo {

// The kind, in the words of reason_to_refuse().
std::optional<std::string_view> destructive_on_linux(const CommandLine& line);

inline constexpr std::string_view deletes_a_tree = "deleting a whole folder tree by path";
inline constexpr std::string_view takes_back = "discarding uncommitted work";
std::optional<std::string_view> risky_on_linux(const CommandLine& line); // why the user is asked first

// Whether git ignores all of it in a project, as build output: the next build makes it anew.
bool is_build_output(std::vector<std::filesystem::path> paths);
// That, or what is called so below the folder of the command, where there is no git to tell: nobody is asked
// about it.
bool can_be_made_anew(const std::vector<std::filesystem::path>& paths, const std::filesystem::path& folder);
bool deletes_only_build_output(const PlainCommand& removal);

// Whether git, or an `rm` in its folder, takes what nobody has committed.
bool discards_work(const PlainCommand& command);

// It presses keys or buttons in whatever window is in front, and be it our own question.
bool sends_input(const PlainCommand& command);

} // namespace zizo
