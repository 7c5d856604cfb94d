#include "agent/tools/commands/command_request.h"

#include "agent/safety/commands/command_safety.h"
#include "agent/state/paths.h"

#include <fmt/format.h>

namespace zizo {

ProcessSpec CommandRequest::process() const {
    ProcessSpec spec = shell_command_line(shell, command);
    spec.folder = folder;
    for (const auto& [name, value] : environment)
        spec.environment[name] = value;
    return spec;
}

Result<CommandRequest> read_command_request(const ToolArguments& arguments, const GuardConfig& config) {
    const auto command = arguments.trimmed("command");
    if (!command) return fail("no command provided");
    const fs::path folder =
        arguments.trimmed("cwd") ? resolve_agent_path(arguments.text("cwd")) : agent_scratch_dir();
    if (const auto kind = config.unrestricted ? std::nullopt : destructive_command_kind(*command, folder))
        return fail(
            fmt::format("Refused: this looks like {}. I won't run destructive commands automatically.",
                        *kind),
            FailureKind::refused);
    std::error_code missing;
    if (!fs::is_directory(folder, missing))
        return fail(fmt::format("cwd \"{}\" doesn't exist or isn't a folder.", folder.string()));
    return CommandRequest{*command, folder, parse_shell_kind(arguments.text("shell"))};
}

} // namespace zizo
