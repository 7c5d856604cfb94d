/*
 * Turns the result of a command or a job into one sentence for the memory of its project.
 * auto_remember_command sorts out calls that teach nothing lasting, finds the folder and hands
 * over to one of two readers, for a finished command or for a job that became ready. What they
 * return is stored under the project's folder with its secrets taken out; when they return
 * nothing, nothing is stored.
 */
#include "agent/run/calls/remembered_commands.h"

#include "agent/progress.h"
#include "agent/state/memory.h"
#include "agent/state/paths.h"
#include "agent/state/project.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// Beginnings of commands, in lower case because is_known compares them with a lowered command.
// "mvn " ends with a space, so it needs something behind it: "mvn test" is known, "mvn" alone is
// not.
constexpr std::string_view known_commands[] = {
    "npm run build",    "npm run test",      "npm test",     "npm run lint", "npm run typecheck",
    "npm run check",    "npm run dev",       "npm start",    "pnpm build",   "pnpm test",
    "pnpm lint",        "pnpm typecheck",    "pnpm dev",     "pnpm run",     "yarn build",
    "yarn test",        "yarn lint",         "bun run",      "bun test",     "cargo build",
    "cargo test",       "cargo check",       "cargo clippy", "cargo run",    "pytest",
    "python -m pytest", "python3 -m pytest", "go build",     "go test",      "go vet",
    "dotnet build",     "dotnet test",       "make",         "tsc",          "npx tsc",
    "npx vitest",       "npx jest",          "npx eslint",   "gradle",       "mvn "};

bool is_known(std::string_view command) {
    const std::string lower = lower_case(command);
    // Only the start counts: "npm test -- --watch" is known, "cd web && npm test" is not.
    return std::ranges::any_of(known_commands, [&](auto known) { return lower.starts_with(known); });
}

struct Fact {
    std::string_view kind;
    std::string text;
};

std::optional<Fact> learned_from_command(std::string_view command, std::string_view folder,
                                         const Json& result) {
    // Without a folder in the call nothing is learned from a command, even if the project is
    // known, as the sentence has to name where it ran.
    if (!is_known(command) || folder.empty()) return std::nullopt;
    // Looked at before "ok", since a command that ran out of time is worth a warning, while one
    // that failed otherwise teaches nothing here.
    if (bool_member(result, "timed_out") == true)
        return Fact{
            "gotcha",
            fmt::format("`{}` (cwd {}) timed out - give it a bigger timeout_seconds or run it with job_start",
                        command, folder)};
    if (bool_member(result, "ok") != true) return std::nullopt;

    // Whole seconds, and 0 if the duration is missing. From 20 on the advice is twice the time,
    // but at most 300: 45 seconds give 90, and 200 give 300.
    const std::int64_t seconds = integer_member(result, "duration_ms").value_or(0) / 1000;
    const std::string slow = seconds < 20 ? ""
                                          : fmt::format(", took {}s - pass timeout_seconds >= {}", seconds,
                                                        std::min<std::int64_t>(2 * seconds, 300));
    return Fact{"command", fmt::format("`{}` works (cwd {}, exit 0{})", command, folder, slow)};
}

std::optional<Fact> learned_from_job(std::string_view command, std::string_view folder,
                                     const ToolArguments& args, const Json& result) {
    // Any command will do here, known or not: that the awaited output came is proof enough that it
    // starts something.
    if (bool_member(result, "matched") != true) return std::nullopt;
    return Fact{"command", fmt::format("`{}` (cwd {}) starts a long-running process; it is ready when the "
                                       "output shows \"{}\" - use job_start with ready_when",
                                       command, folder, truncate_ellipsis(args.text("ready_when"), 60))};
}

} // namespace

void auto_remember_command(AgentMemory& memory, const std::optional<std::string>& project_folder,
                           const ToolCall& call, const Json& result) {
    constexpr std::size_t longest_command = 160;
    const bool is_command = call.name == "run_command", is_job = call.name == "job_start";
    if (!is_command && !is_job) return;
    const ToolArguments args(call.args);
    const std::string command = args.trimmed("command").value_or("");
    // A longer command is left out rather than cut, for a part of it could not be run again.
    if (command.empty() || command.size() > longest_command) return;

    std::string folder;
    if (const auto written = args.trimmed("cwd")) {
        const auto path = resolve_agent_path(*written);
        // What runs in the scratch folder belongs to no project.
        if (path_within_dir(path, agent_scratch_dir())) return;
        folder = path.string();
    }
    // One of the two must be there, as it becomes the key of the memory. The project's folder goes
    // first: with cwd in its subfolder web, the fact is kept under the project and its text names
    // web.
    if (folder.empty() && !project_folder) return;

    const auto fact = is_command ? learned_from_command(command, folder, result)
                                 : learned_from_job(command, folder, args, result);
    // A command line may carry a password, and what is remembered is there for anyone who reads the file.
    if (fact)
        (void)memory.remember_fact("", path_compare_key(project_folder.value_or(folder)), fact->kind,
                                   redact_secrets(fact->text));
}

} // namespace zizo
