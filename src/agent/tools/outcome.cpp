/*
 * Wraps a plain sentence or a Result<std::string> in a ToolOutcome whose text and JSON data carry
 * the same message, under "result" or "error".
 */
#include "agent/tools/outcome.h"

namespace zizo {

ToolOutcome tool_ok(std::string message) {
    ToolOutcome outcome{.text = std::move(message)};
    outcome.data = {{"result", outcome.text}};
    return outcome;
}

ToolOutcome tool_error(std::string message) {
    // Members are initialised in the order written, so text copies the message before data moves
    // it away.
    return {.text = "error: " + message, .data = {{"error", std::move(message)}}};
}

ToolOutcome tool_outcome(Result<std::string> done) {
    return done ? tool_ok(std::move(*done)) : tool_error(std::move(done.error().sentence));
}

} // namespace zizo
