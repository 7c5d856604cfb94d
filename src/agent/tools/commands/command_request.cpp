#include "agent/tools/commands/command_request.h"

#include "agent/safety/commands/command_safety.h"
#include "agent/safety/commands/shell_line.h"
#include "agent/state/paths.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// To a name that only shows itself later. Two photos of one day get the same, and the first would be gone.
bool moves_blindly(const ShellCommand& command) {
    const auto& words = command.words;
    const auto says_what_then = [](const ShellWord& word) {
        if (word.text.starts_with("--")) return word.text != "--" && word.text != "--verbose";
        return word.text.starts_with('-') && word.text.find_first_of("bfintu") != std::string::npos;
    };
    return words.size() > 2 && words.front().text == "mv" && !words.back().known &&
           std::ranges::none_of(words, says_what_then);
}

} // namespace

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
    const ShellKind shell = parse_shell_kind(arguments.text("shell"));
    if (shell == ShellKind::bash && std::ranges::any_of(read_shell_line(*command), moves_blindly))
        return fail("Not run: where two files get the same name, mv would overwrite one, and nobody could "
                    "bring it back. Say what is meant: mv -n leaves such a file where it is, mv "
                    "--backup=numbered keeps both, mv -f overwrites.");
    std::error_code missing;
    if (!fs::is_directory(folder, missing))
        return fail(fmt::format("cwd \"{}\" doesn't exist or isn't a folder.", folder.string()));
    return CommandRequest{*command, folder, shell};
}

} // namespace zizo
