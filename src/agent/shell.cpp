#include "agent/shell.h"

#include "base/files.h"
#include "base/process_tree.h"
#include "base/text.h"
#include "platform/folders.h"

#include <fmt/format.h>

namespace zizo {

namespace {

std::vector<std::string> powershell_arguments(const fs::path& program, std::string_view command) {
    constexpr std::string_view before = "$ProgressPreference='SilentlyContinue'; "
                                        "$ErrorActionPreference='Continue'; $global:LASTEXITCODE = 0; & {\n",
                               after = "\n}; if ($LASTEXITCODE) { exit $LASTEXITCODE } elseif (-not $?) "
                                       "{ exit 1 }";
    return {program, "-NoProfile", "-NonInteractive", "-Command",
            std::string(before).append(command).append(after)};
}

fs::path notes_of_commands() {
    const auto folder = app_data_dir();
    return folder ? *folder / "commands" : fs::path();
}

} // namespace

ShellKind parse_shell_kind(std::string_view name) {
    static constexpr std::string_view powershell[] = {"pwsh", "ps7", "powershell7", "powershell 7"};
    const bool is_asked_for = is_one_of(lower_case(trim(name)), powershell);
    return is_asked_for && pwsh_path() ? ShellKind::pwsh : ShellKind::bash;
}

std::optional<fs::path> pwsh_path() {
    const auto search_path = login_environment().find("PATH");
    return search_path == login_environment().end() ? find_program("pwsh")
                                                    : find_program("pwsh", search_path->second);
}

ProcessSpec shell_command_line(ShellKind shell, std::string_view command) {
    ProcessSpec spec{.environment = {{"GIT_TERMINAL_PROMPT", "0"},
                                     {"GCM_INTERACTIVE", "never"},
                                     {"npm_config_yes", "true"},
                                     {"PYTHONUTF8", "1"},
                                     {"PYTHONIOENCODING", "utf-8"},
                                     {"NO_COLOR", "1"}},
                     .whole_environment = login_environment(),
                     .noted_in = notes_of_commands()};
    spec.arguments = shell == ShellKind::pwsh ? powershell_arguments(pwsh_path().value_or("pwsh"), command)
                                              : std::vector<std::string>{"bash", "-c", std::string(command)};
    return spec;
}

void end_abandoned_commands() { end_abandoned_trees(notes_of_commands()); }

Result<FinishedProcess> run_command_line(const ProcessSpec& spec, const RunLimits& limits,
                                         std::stop_token stop) {
    FinishedProcess finished = TRY(run_process(spec, limits, stop));
    if (finished.output_held_open)
        finished.output = {.head = "(output stream still held open by a background child process)"};
    if (finished.error_held_open) finished.error = {};
    return finished;
}

std::string text_of(const BoundedOutput& output) {
    if (!output.truncated()) return to_valid_utf8(output.text());
    const std::uint64_t kept = output.head.size() + output.tail.size();
    return to_valid_utf8(output.head) +
           fmt::format("\n…[{} bytes omitted - output capped at {} KiB per stream]…\n",
                       output.total_bytes - kept, kept / 1024) +
           to_valid_utf8(output.tail);
}

std::optional<ToolAnswer> ask_developer_tool(ProcessSpec spec, Milliseconds limit, std::stop_token stop) {
    spec.whole_environment = login_environment();
    spec.environment["NO_COLOR"] = "1";
    const auto finished = run_command_line(spec, {.limit = limit}, stop);
    constexpr int not_found = 127; // what a version manager says of a program that it only stands for
    if (!finished || finished->end != FinishedProcess::End::exited || finished->exit_code == not_found)
        return std::nullopt;
    return ToolAnswer{finished->succeeded(), text_of(finished->error) + "\n" + text_of(finished->output)};
}

} // namespace zizo
