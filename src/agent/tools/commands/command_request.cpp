#include "agent/tools/commands/command_request.h"

#include "agent/safety/changed_paths.h"
#include "agent/safety/commands/command_line.h"
#include "agent/safety/commands/command_safety.h"
#include "agent/safety/guard_rules.h"
#include "agent/safety/python_modules.h"
#include "agent/state/paths.h"
#include "agent/tools/commands/exit_codes.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <span>

namespace zizo {

namespace {

constexpr int most_names = 20'000;

// It doesn't say what happens to a file of the same name.
bool is_silent_move(const PlainCommand& command) {
    const auto decides = [](std::string_view argument) {
        return argument.starts_with("--") && argument != "--" && argument != "--verbose" &&
               !argument.starts_with("--target-directory=");
    };
    return command.program == "mv" && !command.has_switch("bfinu") &&
           std::ranges::none_of(command.arguments, decides);
}

// mv may only overwrite what the command names. Two photos of one day get the same name, or the folder that
// takes them has it already.
std::optional<std::string> lost_by_moving(std::span<const PlainCommand> line) {
    constexpr std::string_view same_name = "where two files get the same name, mv would overwrite one";
    std::set<fs::path> new_folders;
    for (const PlainCommand& command : line) {
        const auto folder_at = [&](const std::string& word) { return path_in(command.folder, word) / ""; };
        if (command.program == "mkdir")
            for (const std::string& folder : command.operands())
                new_folders.insert(folder_at(folder));
        const auto move = is_silent_move(command) ? read_transfer(command) : std::nullopt;
        if (!move) continue;

        std::error_code unreadable;
        const auto exists = [&](const std::string& word) {
            return fs::exists(path_in(command.folder, word), unreadable);
        };
        const auto shows_itself_later = [&](const std::string& word) {
            return (word.find_first_of("$`") != word.npos || word.ends_with(some_of_it)) && !exists(word);
        };
        const fs::path folder = folder_at(move->target);
        const bool takes_files = fs::is_directory(folder, unreadable) || new_folders.contains(folder);
        const bool is_one_file = move->files.size() == 1 && exists(move->files[0]) && !command.in_loop;
        if ((shows_itself_later(move->target) && !is_one_file) ||
            (takes_files && std::ranges::any_of(move->files, shows_itself_later)))
            return std::string(same_name);
        // In a loop one mv is many, unless each file keeps its own name as a part of the new one.
        if (command.in_loop && !takes_files && !exists(move->files[0]) &&
            !move->target.contains(move->files[0]))
            return std::string(same_name);
        if (!takes_files || command.folder_is_unseen) continue;
        int names_left = most_names;
        std::set<fs::path> arriving;
        for (const std::string& pattern : move->files)
            for (const fs::path& file : files_matching(path_in(command.folder, pattern), names_left)) {
                const fs::path there = folder / file.filename();
                const bool is_taken = there != file && fs::is_regular_file(there, unreadable);
                if (is_taken || !arriving.insert(there).second)
                    return fmt::format("mv would overwrite \"{}\"", there.string());
            }
    }
    return std::nullopt;
}

// Fails with what the model can do instead.
Result<> refuse_what_loses_files(const std::string& command, const fs::path& folder) {
    const CommandLine line = read_command_line(command, folder);
    if (const auto& emptied = line.emptied_source) {
        const std::string file = emptied->file.string();
        const std::string way =
            emptied->program == "sort"
                ? fmt::format("`sort -o \"{0}\" \"{0}\"` works.", file)
                : fmt::format("Write to \"{0}.new\", and then `mv -f \"{0}.new\" \"{0}\"`.", file);
        return fail(fmt::format("Not run: the shell empties \"{}\" before {} reads it. {}", file,
                                emptied->program.empty() ? "anything" : emptied->program, way));
    }
    if (const auto loss = lost_by_moving(line.commands))
        return fail(
            fmt::format("Not run: {}. Say what is meant: mv -n leaves such a file where it is, and what "
                        "stays behind then gets a second name that people see, like \"photo (2).jpg\"; "
                        "mv -f overwrites.",
                        *loss));
    return {};
}

} // namespace

ProcessSpec CommandRequest::process() const {
    const PipeJudge judge = shell == ShellKind::bash ? judge_of_pipes(command) : PipeJudge();
    const std::string traps = judge.at_exit.empty() ? ""
                              : judge.before_each_command.empty()
                                  ? "trap \"$1\" EXIT; shift 2; "
                                  : "trap \"$1\" EXIT; trap \"$2\" DEBUG; shift 2; ";
    ProcessSpec spec = shell_command_line(shell, traps + command);
    if (!traps.empty())
        spec.arguments.insert(spec.arguments.end(), {"bash", judge.at_exit, judge.before_each_command});
    spec.folder = folder;
    for (const auto& [name, value] : environment)
        spec.environment[name] = value;
    return spec;
}

Result<CommandRequest> read_command_request(const ToolArguments& arguments, const GuardConfig& config,
                                            const Mandate& mandate) {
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
    if (shell == ShellKind::bash) TRY(refuse_what_loses_files(*command, folder));
    std::error_code missing;
    if (!fs::is_directory(folder, missing))
        return fail(fmt::format("cwd \"{}\" doesn't exist or isn't a folder.", folder.string()));
    CommandRequest request{*command, folder, shell, {{task_variable, mandate.id}}};
    if (python_has_to_pass_by(*command, folder, mandate.origins))
        request.environment.emplace("PYTHONSAFEPATH", "1");
    // For src/keeper/: the line doesn't tell which paths its code will put together.
    if (std::string forbidden = forbidden_paths(config, "run_command"); !forbidden.empty())
        request.environment.emplace("ZIZO_FORBIDDEN", std::move(forbidden));
    return request;
}

} // namespace zizo
