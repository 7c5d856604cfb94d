/*
 * Runs a user's hook as a bash command and turns its end into passed, blocked or failed. The call
 * reaches the hook as JSON on its input and, in part, through the environment.
 */
#include "agent/safety/hooks.h"

#include "agent/shell.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr std::uint64_t usual_seconds = 15, most_seconds = 120;
constexpr std::size_t longest_variable = 128 * 1024; // the system starts no program with a longer one

std::string text_of(const FinishedProcess& finished) {
    const std::string output = text_of(finished.output), error = text_of(finished.error);
    // Errors come first, then the normal output.
    const std::string both = is_blank(error) ? output : std::string(trim(error)) + "\n" + output;
    return std::string(trim(both));
}

} // namespace

bool hook_matches_tool(std::string_view pattern, std::string_view tool) {
    // "a|b" matches exactly the tools a and b; a star counts only as a whole piece.
    return std::ranges::any_of(split(pattern, "|"), [&](std::string_view piece) {
        return trim(piece) == "*" || trim(piece) == tool;
    });
}

HookOutcome run_hook(const HookCfg& hook, const ToolCallContext& context, const ToolCall& call) {
    using Kind = HookOutcome::Kind;
    // 0 gives 15 seconds, and 300 is cut to 120.
    const std::uint64_t seconds =
        hook.timeout_seconds == 0 ? usual_seconds : std::min(hook.timeout_seconds, most_seconds);
    const std::string input =
        write_json({{"args", call.args}, {"source", context.run_id}, {"tool", call.name}});

    ProcessSpec spec = shell_command_line(ShellKind::bash, hook.command);
    spec.environment["ROVA_VARU"] = call.name;
    const std::string arguments = write_json(call.args);
    constexpr std::string_view variable = "RAVA_ZORI";
    // Counts the name, the "=" and the value; staying below the limit leaves room for the closing
    // zero byte. Longer arguments reach the hook only through its input.
    if (variable.size() + 1 + arguments.size() < longest_variable)
        spec.environment[std::string(variable)] = arguments;

    const auto finished =
        run_command_line(spec, {.limit = std::chrono::seconds(seconds), .input = input}, context.stop);
    if (!finished) return {Kind::failed, "hook failed to start: " + finished.error().sentence};
    // A time-out and a stop are sorted out before the exit code is looked at, so neither can pass
    // for a verdict of the hook.
    if (finished->end == FinishedProcess::End::timed_out)
        return {Kind::failed, fmt::format("hook timed out after {}s", seconds)};
    if (finished->end == FinishedProcess::End::stopped) return {Kind::failed, "hook stopped"};
    if (finished->exit_code == 0) return {Kind::passed, text_of(*finished)};
    // Only 2 blocks the call. An exit with 1 and the output "no file" is reported as "hook exited
    // 1: no file" and counts as failed.
    if (finished->exit_code == 2) return {Kind::blocked, text_of(*finished)};
    return {Kind::failed, fmt::format("hook exited {}: {}", finished->exit_code, text_of(*finished))};
}

} // namespace zizo
