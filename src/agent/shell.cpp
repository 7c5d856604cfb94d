#include "agent/shell.h"

#include "base/files.h"
#include "base/login_environment.h"
#include "base/process_tree.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>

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

// cat > a.txt <<E, without the E at the end: what comes behind the line would be a part of the text.
bool has_open_text(std::string_view command) {
    static const RegularExpression begin(R"((?<!<)<<-?\s*\\?['"]?(\w+))");
    return std::ranges::any_of(begin.find_all(command), [&](const auto& text) {
        const RegularExpression end(fmt::format(R"((?m)^\t*{}$)", *text.groups[1]));
        return !end.found_in(command.substr(text.end));
    });
}

} // namespace

ShellKind parse_shell_kind(std::string_view name) {
    static constexpr std::string_view powershell[] = {"pwsh", "ps7", "powershell7", "powershell 7"};
    return is_one_of(lower_case(trim(name)), powershell) ? ShellKind::pwsh : ShellKind::bash;
}

std::optional<fs::path> program_for_commands(std::string_view name) {
    const auto search_path = login_environment().find("PATH");
    return search_path == login_environment().end() ? find_program(name)
                                                    : find_program(name, search_path->second);
}

std::optional<fs::path> pwsh_path() { return program_for_commands("pwsh"); }

bool has_powershell() { return find_program("pwsh").has_value(); }

ProcessSpec shell_command_line(ShellKind shell, std::string_view command) {
    ProcessSpec spec{.environment = {{"GIT_TERMINAL_PROMPT", "0"},
                                     {"GCM_INTERACTIVE", "never"},
                                     {"npm_config_yes", "true"},
                                     {"PYTHONUTF8", "1"},
                                     {"PYTHONIOENCODING", "utf-8"},
                                     {"NO_COLOR", "1"},
                                     // Where people write "5,50", `awk` and `sort -n` take 5.50 for 5.
                                     {"LC_NUMERIC", "C"},
                                     // Each would wait for somebody at a terminal.
                                     {"GIT_EDITOR", "true"},
                                     {"VISUAL", "true"},
                                     {"EDITOR", "true"},
                                     {"PAGER", "cat"},
                                     {"GIT_PAGER", "cat"}},
                     .whole_environment = login_environment(),
                     .noted_in = notes_of_commands()};
    const auto all = spec.whole_environment->find("LC_ALL"); // which would hold for numbers too
    if (all != spec.whole_environment->end() && !all->second.empty())
        spec.environment.insert({{"LANG", all->second}, {"LC_ALL", ""}});
    if (shell == ShellKind::pwsh) {
        spec.arguments = powershell_arguments(pwsh_path().value_or("pwsh"), command);
    } else {
        // With a last command, bash still knows how the parts of a last pipe have ended.
        const char* const last = has_open_text(command) ? "" : "$'\\n\\nexit'";
        spec.arguments = {"bash", "-c", fmt::format("export -n {0}; eval \"${0}\"{1}", line_variable, last)};
        spec.environment[line_variable] = command;
    }
    return spec;
}

void end_abandoned_commands() { end_abandoned_trees(notes_of_commands()); }

Result<FinishedProcess> run_command_line(const ProcessSpec& spec, const RunLimits& limits,
                                         std::stop_token stop) {
    FinishedProcess finished = TRY(run_process(spec, limits, stop));
    if (finished.output_held_open && finished.output.total_bytes == 0)
        finished.output.head = "(output stream still held open by a background child process)";
    return finished;
}

std::string text_of(const BoundedOutput& output) {
    const auto read = [](std::string_view bytes) {
        return without_progress(without_colours(to_valid_utf8(bytes)));
    };
    if (!output.truncated()) return read(output.text());
    const std::uint64_t kept = output.head.size() + output.tail.size();
    return read(output.head) +
           fmt::format("\n…[{} bytes omitted - output capped at {} KiB per stream]…\n",
                       output.total_bytes - kept, kept / 1024) +
           read(output.tail);
}

std::string without_colours(std::string text) {
    // As ECMA-48 has them: with parameters, with a text up to its end, or of one sign. The output may have
    // been cut within one.
    static const RegularExpression sequence(
        R"(\x1b(?:\[[0-?]*[ -/]*(?:[@-~]|$))"
        R"(|[\]PX^_][^\x07\x1b]*(?:\x07|\x1b\\|$)|[ -/]*[0-~]?)|[\x07\x0e\x0f])");
    if (text.find_first_of("\x1b\x07\x0e\x0f") != text.npos) text = sequence.replace_all(text, "");
    return text;
}

std::string without_progress(std::string text) {
    if (!text.contains('\r')) return text;
    text = replace_all(std::move(text), "\r\n", "\n");
    // The line ends of another system are the same sign, but there each line says something else.
    const auto words = [](std::string_view line) {
        std::string kept;
        std::ranges::copy_if(line, std::back_inserter(kept),
                             [](unsigned char sign) { return std::isalpha(sign) != 0; });
        return kept;
    };
    std::string result;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t end = std::min(text.find_first_of("\r\n", at), text.size());
        const std::string_view line = std::string_view(text).substr(at, end - at);
        const std::string_view rest = std::string_view(text).substr(std::min(end + 1, text.size()));
        const std::string said = words(line);
        const bool is_overwritten =
            end < text.size() && text[end] == '\r' && !rest.empty() &&
            (line.contains('%') ||
             (!said.empty() && said == words(rest.substr(0, rest.find_first_of("\r\n")))));
        if (!is_overwritten) result.append(line).append(end < text.size() ? "\n" : "");
        at = end + 1;
    }
    return result;
}

std::optional<ToolAnswer> ask_developer_tool(ProcessSpec spec, const RunLimits& limits,
                                             std::stop_token stop) {
    spec.whole_environment = login_environment();
    spec.environment["NO_COLOR"] = "1";
    const auto finished = run_command_line(spec, limits, stop);
    constexpr int not_found = 127; // what a version manager says of a program that it only stands for
    if (!finished || finished->end != FinishedProcess::End::exited || finished->exit_code == not_found)
        return std::nullopt;
    return ToolAnswer{finished->succeeded(), text_of(finished->error) + "\n" + text_of(finished->output)};
}

} // namespace zizo
