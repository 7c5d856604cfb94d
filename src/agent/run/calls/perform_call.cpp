/*
 * Takes one call of a model through its stages: the arguments are checked, the guard and the file
 * gate may turn it down, copies are kept, the tool runs within its turn, and the outcome then
 * passes through the watches, the gate and the hooks. A refusal on the way returns at once, before
 * the tool has started. The turn and the gate live as long as the call and serve several stages,
 * so the order counts. The small functions at the end read a call and its outcome, for the feed
 * and for whoever decides how the run goes on.
 */
#include "agent/run/calls/perform_call.h"

#include "agent/run/calls/file_gate.h"
#include "agent/run/calls/tool_arguments.h"
#include "agent/run/calls/watches.h"
#include "agent/run/prompt/notes.h"
#include "agent/safety/call_reading.h"
#include "agent/safety/hooks.h"
#include "agent/state/paths.h"
#include "agent/tools/files/diagnostics.h"
#include "agent/tools/output_spill.h"
#include "base/text.h"
#include "platform/session.h"

#include <fmt/format.h>

namespace zizo {

namespace {

ToolOutcome stopped() { return tool_error(fail("Stopped.", FailureKind::stopped).error()); }

void run_hooks(const GuardConfig& config, const ToolCallContext& context, const ToolCall& call,
               ToolOutcome& outcome) {
    std::vector<std::string> said;
    for (const HookCfg& hook : config.post_tool) {
        if (!hook_matches_tool(hook.tool, call.name)) continue;
        std::string text = run_hook(hook, context, call).text;
        if (!is_blank(text)) said.push_back(std::move(text));
    }
    // The limit holds for the words of all hooks together. When none said anything, the key is
    // left out.
    if (!said.empty()) outcome.data["hook_output"] = shorten_middle(join(said, "\n"), 3000);
}

// A no is sorted out first, since has_call_failed would count it as a plain failure too.
std::optional<CallFailure> failure_of(const ToolCall& call, const ToolOutcome& outcome) {
    if (outcome.failure_kind == FailureKind::declined) return CallFailure::declined;
    if (outcome.failure_kind == FailureKind::refused) return CallFailure::refused;
    return has_call_failed(call, outcome) ? std::optional(CallFailure::failed) : std::nullopt;
}

std::string words_for_people(const ToolCall& call, const ToolOutcome& outcome) {
    std::string_view text = outcome.text;
    // The advice at the end is not for people. An empty one matches as well and takes nothing
    // away.
    if (outcome.failed() && text.ends_with(outcome.advice))
        text = trim_end(text.substr(0, text.size() - outcome.advice.size()));
    // A command shortens its output itself, and says at the very end whether it went wrong.
    const bool is_short = call.tool->effect == Effect::command && !outcome.failed();
    return is_short ? std::string(text) : truncate_chars_note(text, 300);
}

} // namespace

ToolOutcome perform_call(const RunServices& services, const ToolCallContext& context, const Tool& tool,
                         const Json& args, const Performing& how) {
    return perform_call(services, context, tool, ToolCall{tool.record.declaration.name, args, &tool.record},
                        how);
}

ToolOutcome perform_call(const RunServices& services, const ToolCallContext& whose, const Tool& tool,
                         const ToolCall& call, const Performing& how) {
    const Json& args = call.args;
    // Without them a tool would do something else than was meant, or say that they are missing.
    if (member(args, "_unparsed_arguments"))
        return tool_error(notes::unreadable_arguments, notes::send_valid_json);
    if (const auto given = refuse_missing_texts(tool.record, args); !given) return tool_error(given.error());
    // Asked for each call that gets this far, but a tool that needs no windows goes on when they
    // can't be reached.
    if (const auto reached = reach_other_windows(); !reached && tool.record.needs_windows)
        return tool_error(reached.error().sentence); // nobody forbids it
    DesktopTurn turn(services, whose, how);
    // A copy, because it points at the turn, which ends with this function, while the caller's
    // context lives on.
    ToolCallContext context = whose;
    context.turn = &turn;
    services.guard.find_place_of(call);
    FileGate files(services, context, call);
    const auto allowed = services.guard.guard_check_call(
        context, call,
        {[&] { return files.objection(); },
         [&](const PlainCommand& command) { return files.undoes_own_work(command); }});
    // Comes before the refusal is reported: when the run is stopped while a question is open, the
    // outcome is a stop and not a no.
    if (!allowed && context.stop.stop_requested()) return stopped();
    // A told_apart goes on to files.refuse(), which may have an outcome of its own for it. If it
    // has none, the model is asked below to send the call again.
    if (!allowed && allowed.error().kind != FailureKind::told_apart) return tool_error(allowed.error());
    // Also when it was allowed: the user may have gone on with the file while he was asked.
    if (auto refused = files.refuse()) return std::move(*refused);
    if (!allowed) return tool_error(notes::changed_meanwhile, notes::send_again);
    if (const auto kept = files.keep_copies(); !kept) return tool_error(kept.error());
    if (context.stop.stop_requested()) return stopped(); // of a film, a copy takes a while

    // Comes after the last check that can turn the call down, so that nobody hears of the
    // beginning of a call that was refused.
    if (how.begin) how.begin();
    // Made before the tool runs and called with its outcome afterwards. They must stay above
    // carry_out, or what the tool does would already lie behind them.
    const LookAgain arrivals = watch_arrivals(context, call),
                    repositories = watch_repositories(services, context, call),
                    lasting_places = watch_lasting_places(services, context, call);
    ToolCallContext watched = context;
    watched.environment = files.environment();
    watched.reading = call.reading;
    ToolOutcome outcome = turn.carry_out(tool, watched, args);
    arrivals(outcome);
    // A question that the tool had asked has ended with the run, and not with the user's no.
    if (outcome.failure_kind == FailureKind::declined && context.stop.stop_requested()) {
        outcome = stopped();
        outcome.changed = false;
        return outcome;
    }
    // The hooks put a key of their own into the data, which needs an object. A bare list becomes
    // {"result": [...]}.
    if (!outcome.data.is_object()) outcome.data = {{"result", std::move(outcome.data)}};
    files.call_ended(outcome);
    repositories(outcome);
    lasting_places(outcome);
    // Last, for it takes a while in which the user may go on with his files.
    for (const fs::path& file : edited_by({&call, 1}))
        tell_what_broke(context, file, outcome);
    // Hooks run after success alone, and their settings are loaded anew for each such call. What
    // they say must be in the data before spill_large_reply looks at its size.
    if (!outcome.failed()) run_hooks(services.guard_settings.load_guard_config(), context, call, outcome);
    spill_large_reply(call.name, outcome.data);
    return outcome;
}

AgentProgress call_begins(const ToolCallContext& context, const ToolCall& call) {
    return {.source = context.run_id,
            .kind = "tool",
            .message = call.label(),
            .tool = call.name,
            .subject = call.subject()};
}

AgentProgress call_ended(const ToolCallContext& context, const ToolCall& call, const ToolOutcome& outcome) {
    // The comparison relies on the order of Effect: what stands at files or behind it may write.
    // The feed gets true or nothing, but no false.
    const bool may_write = call.tool->effect >= Effect::files && does_more_than_look(call);
    return {.source = context.run_id,
            .kind = "tool-result",
            .message = words_for_people(call, outcome),
            .tool = call.name,
            .amount = outcome.amount,
            .wrote = may_write ? std::optional(true) : std::nullopt,
            .failure = failure_of(call, outcome)};
}

bool is_a_no(const ToolOutcome& outcome) {
    return outcome.failure_kind == FailureKind::refused || outcome.failure_kind == FailureKind::declined;
}

bool gives_no_permission(const ToolCall& call, const ToolOutcome& outcome) {
    return is_a_no(outcome) || (call.name == "request_confirmation" && outcome.failed());
}

// A missing "background" compares as not true, so such a call counts as over when it ends.
bool goes_on(const ToolCall& call) {
    return call.tool->effect == Effect::process || bool_member(call.args, "background") == true;
}

// An "ok": false counts for tools whose effect is known, as others may mean something else by it.
// A search that found nothing has not failed, even with "ok": false.
bool has_call_failed(const ToolCall& call, const ToolOutcome& outcome) {
    const bool is_ours = call.tool->effect != Effect::unknown;
    return outcome.failed() ||
           (is_ours && bool_member(outcome.data, "ok") == false && !outcome.found_nothing);
}

} // namespace zizo
