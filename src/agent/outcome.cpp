#include "agent/outcome.h"

namespace zizo {

ToolOutcome tool_ok(std::string message) {
    ToolOutcome outcome{.text = std::move(message)};
    outcome.data = {{"result", outcome.text}};
    return outcome;
}

ToolOutcome tool_error(std::string message) {
    return {.text = "error: " + message, .data = {{"error", std::move(message)}}};
}

ToolOutcome tool_error(Failure failure) {
    ToolOutcome outcome = tool_error(std::move(failure.sentence));
    outcome.failure_kind = failure.kind;
    outcome.advice = std::move(failure.advice);
    return outcome;
}

ToolOutcome tool_error(std::string what, std::string advice) {
    return tool_error(fail(std::move(what), std::move(advice)).error());
}

ToolOutcome tool_outcome(Result<std::string> done) {
    return done ? tool_ok(std::move(*done)) : tool_error(std::move(done.error()));
}

std::string counted(std::uint64_t count, std::string_view what, std::string_view plural_ending) {
    return std::to_string(count).append(" ").append(what).append(count == 1 ? "" : plural_ending);
}

} // namespace zizo
