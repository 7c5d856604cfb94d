#pragma once

#include "base/process.h"

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

// How the agent and its user's hooks run a command line.
namespace zizo {

enum class ShellKind { bash, pwsh };

// Whatever name a model gives: bash, unless PowerShell 7 is asked for.
ShellKind parse_shell_kind(std::string_view name);
std::optional<std::filesystem::path> pwsh_path();
std::optional<std::filesystem::path>
program_for_commands(std::string_view name); // which a command line finds
bool has_powershell();                       // whether a model is told of it; never waits for the login shell

// With what the user's programs see in a terminal, but nobody there who could answer a question. The caller
// sets the folder.
ProcessSpec shell_command_line(ShellKind shell, std::string_view command);

// The commands, jobs and hooks that were running when the program was killed. What it had let go lives on.
void end_abandoned_commands();

// As run_process(). Where nothing was said, and what the command has left running may still say something,
// the model is told that.
Result<FinishedProcess> run_command_line(const ProcessSpec& spec, const RunLimits& limits,
                                         std::stop_token stop);

// What a stream said, as it is left to be read, with a line in place of what was left out.
std::string text_of(const BoundedOutput& output);
std::string without_colours(std::string text); // and without window titles
// A line that overwrites itself, as a progress bar does, stays as it was last.
std::string without_progress(std::string text);

// A developer tool that answers a question. Nothing when it is not installed or does not come to an end.
struct ToolAnswer {
    bool succeeded;
    std::string text; // errors first
};
std::optional<ToolAnswer> ask_developer_tool(ProcessSpec spec, const RunLimits& limits, std::stop_token stop);

} // namespace zizo
