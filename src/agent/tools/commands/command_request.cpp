#include "agent/tools/commands/command_request.h"

#include "agent/safety/call_reading.h"
#include "agent/safety/commands/command_safety.h"
#include "agent/safety/guard_rules.h"
#include "agent/safety/outside_code.h"
#include "base/file_names.h"
#include "base/files.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <set>
#include <span>

namespace zizo {

namespace {

constexpr int most_names = 20'000;
using Moves = std::vector<std::pair<fs::path, fs::path>>; // from where, and to where

// It doesn't say what happens to a file of the same name.
bool is_silent_move(const PlainCommand& command) {
    const auto decides = [](std::string_view argument) {
        return argument.starts_with("--") && argument != "--" && argument != "--verbose" &&
               !argument.starts_with("--target-directory=");
    };
    return command.program == "mv" && !command.has_switch("bfinu") &&
           std::ranges::none_of(command.arguments, decides);
}

// for f in *.JPG; do mv "$f" "${f%.JPG}.jpg"; done
struct Loop {
    std::string variable;
    std::string pattern;         // which the reading puts in place of the variable, if there is but one
    std::vector<fs::path> files; // that it goes through
};

// As bash works them out, where only the variable makes a difference: "${f%.JPG}.jpg". None: nobody can tell
// the names before it runs.
std::optional<Moves> moves_in(const Loop& loop, const Transfer& move, const fs::path& folder) {
    static const RegularExpression name("[A-Za-z_][A-Za-z0-9_]*");
    if (!name.matches_all(loop.variable)) return std::nullopt; // bash refuses it, and it may be code
    const RegularExpression harmless(
        fmt::format(R"((?:[^$`"\\]|\${0}\b|\$\{{{0}(?:[%#/,^][^$`"\\{{}}]*)?\}})*)", loop.variable));
    std::string names;
    for (const std::string& written : {move.files[0], move.target}) {
        const std::string word = replace_all(written, loop.pattern, "${" + loop.variable + "}");
        if (!harmless.matches_all(word)) return std::nullopt;
        names += " \"" + word + "\"";
    }
    ProcessSpec bash{.arguments = {"bash", "-c",
                                   fmt::format("for {} do printf '%s\\0'{}; done", loop.variable, names),
                                   "bash"}};
    for (const fs::path& file : loop.files)
        bash.arguments.push_back(file.lexically_relative(folder));
    const auto told = run_process(bash, {.limit = 2s, .keep_head = 4 << 20, .keep_tail = 0});
    if (!told || !told->succeeded()) return std::nullopt;
    const auto all = split(told->output.head, std::string_view("\0", 1));
    Moves moves;
    for (std::size_t at = 0; at + 1 < all.size(); at += 2)
        moves.emplace_back(path_in(folder, all[at]), path_in(folder, all[at + 1]));
    return moves;
}

// The name that two of them would get, or that another file has.
std::optional<std::string> name_taken_twice(const Moves& moves) {
    std::set<fs::path> taken;
    for (const auto& [from, to] : moves)
        if (from != to && (!taken.insert(to).second || (name_is_taken(to) && !leads_to_folder(to))))
            return fmt::format("mv would overwrite \"{}\"", to.string());
    return std::nullopt;
}

// Where it is seen that two photos get the same name, or that the folder that takes them has it already.
// What shows itself later is kept and told then (src/keeper/).
std::optional<std::string> lost_by_moving(std::span<const PlainCommand> line) {
    std::set<fs::path> new_folders;
    std::optional<Loop> loop;
    int names_left = most_names;
    for (const PlainCommand& command : line) {
        if (command.program == "for" && command.arguments.size() > 2) {
            loop = {command.arguments[0], command.arguments[2], {}};
            for (const std::string& pattern : command.arguments | std::views::drop(2))
                std::ranges::move(files_matching(path_in(command.folder, pattern), names_left),
                                  std::back_inserter(loop->files));
        }
        const auto folder_at = [&](const std::string& word) { return path_in(command.folder, word) / ""; };
        if (command.program == "mkdir")
            for (const std::string& folder : command.operands())
                new_folders.insert(folder_at(folder));
        const auto move = is_silent_move(command) ? read_transfer(command) : std::nullopt;
        if (!move) continue;

        const fs::path folder = folder_at(move->target);
        const bool takes_files = leads_to_folder(folder) || new_folders.contains(folder);
        if (loop && command.in_loop && !takes_files && !command.folder_is_unseen && move->files.size() == 1)
            if (auto moves = moves_in(*loop, *move, command.folder); moves && names_left > 0) {
                // sort "$f" > "$f.new" && mv "$f.new" "$f"
                std::erase_if(*moves, [&](const auto& made) {
                    return !is_there(made.first) && std::ranges::count(loop->files, made.second) > 0;
                });
                if (auto taken = name_taken_twice(*moves)) return taken;
                continue;
            }
        if (!takes_files || command.folder_is_unseen) continue;
        Moves moves;
        for (const std::string& pattern : move->files)
            for (const fs::path& file : files_matching(path_in(command.folder, pattern), names_left))
                moves.emplace_back(file, folder / file.filename());
        if (auto taken = name_taken_twice(moves)) return taken;
    }
    return std::nullopt;
}

// Fails with what the model can do instead.
Result<> refuse_what_loses_files(const CommandLine& line) {
    if (const auto& emptied = line.emptied_source)
        return fail(
            fmt::format("Not run: the shell empties \"{}\" before it is read.", emptied->string()),
            fmt::format("Write to \"{0}.new\", and then `mv -f \"{0}.new\" \"{0}\"`.", emptied->string()));
    if (const auto loss = lost_by_moving(line.commands))
        return fail(fmt::format("Not run: {}.", *loss),
                    "Say what is meant: mv -n leaves such a file where it is, and mv -f overwrites.");
    return {};
}

} // namespace

ProcessSpec CommandRequest::process() const {
    ProcessSpec spec = shell_command_line(shell, line->text());
    exit_codes.have_told_by(spec);
    spec.folder = line->folder();
    for (const auto& [name, value] : environment)
        spec.environment[name] = value;
    return spec;
}

Result<CommandRequest> read_command_request(const ToolCallContext& context, const ToolArguments& arguments,
                                            const GuardConfig& config) {
    const ToolCall call{"run_command", arguments.all(), &tool_record("run_command"), context.reading};
    if (is_blank(call.subject())) return fail("no command provided");
    const std::shared_ptr<const ReadLine> line = reading_of(call).line;
    if (const auto reason = config.unrestricted ? std::nullopt : reason_to_refuse(*line))
        return fail(fmt::format("Refused: this looks like {}.", *reason),
                    "I won't run destructive commands automatically.", FailureKind::refused);
    const ShellKind shell = pwsh_path() ? line->shell() : ShellKind::bash;
    if (shell == ShellKind::bash) TRY(refuse_what_loses_files(line->runs()));
    if (!leads_to_folder(line->folder()))
        return fail(fmt::format("cwd \"{}\" doesn't exist or isn't a folder.", line->folder().string()));
    CommandRequest request{line, shell, {{task_variable, context.mandate->id}}};
    const bool is_waited_for = !arguments.flag("background");
    if (shell == ShellKind::bash && is_waited_for) request.exit_codes = ExitCodes(*line);
    if (python_has_to_pass_by(*line, context.mandate->origins))
        request.environment.emplace("PYTHONSAFEPATH", "1");
    // For src/keeper/: the line doesn't tell which paths its code will put together.
    if (std::string forbidden = forbidden_paths(config, "run_command"); !forbidden.empty())
        request.environment.emplace("ZIZO_FORBIDDEN", std::move(forbidden));
    return request;
}

} // namespace zizo
