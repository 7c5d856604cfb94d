/*
 * Adds two tools that hold up a run: one sleeps for a bounded time, the other blocks on the user's
 * answer. Both pass on the call's context or stop token, so a cancelled run need not sit the wait
 * out. The tools keep references to the confirmations and the clock, which must outlive the
 * ToolSet.
 */
#include "agent/tools/pause.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

void add_pause_tools(ToolSet& tools, Confirmations& confirmations, Clock& clock) {
    tools.add("wait", [&clock](const ToolCallContext& context, const ToolArguments& args) {
        // Absent gives 1 second, 60 becomes 15, and -3 becomes 0.
        const double seconds = std::clamp(args.number("seconds").value_or(1.0), 0.0, 15.0);
        if (!clock.sleep(Milliseconds(static_cast<std::int64_t>(seconds * 1000)), context.stop))
            return tool_error("Stopped.");
        return tool_ok(fmt::format("Waited {:.1f}s.", seconds));
    });
    tools.add("request_confirmation", [&](const ToolCallContext& context, const ToolArguments& args) {
        const auto question = args.trimmed("message");
        if (!question) return tool_error("message is required: what exactly you are about to do.");
        const auto answer = confirmations.ask(
            context, {*question, "request_confirmation", *question},
            {"The user clicked Deny (or didn't respond within 5 minutes). Do not proceed with this action - "
             "ask what they'd like instead, or stop."});
        if (answer) return tool_ok("The user clicked Allow. Proceed.");
        // A no is a result and not an error of the tool; the kind of failure tells callers what it
        // was.
        ToolOutcome no = tool_ok(answer.error().sentence);
        no.failure_kind = answer.error().kind;
        // An answer of the kind `answered` is not recorded as a denial; every other kind is, with
        // the question as what was denied.
        if (no.failure_kind != FailureKind::answered) no.denied = {*question};
        return no;
    });
}

} // namespace zizo
