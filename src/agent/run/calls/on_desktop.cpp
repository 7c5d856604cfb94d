/*
 * Gives one tool call its turn with the mouse and keyboard that the user and all runs share. A
 * tool that acts on the desktop first waits for the input, then runs until it ends, the run is
 * stopped or the user presses a key; other tools run at once and may borrow the input through
 * with_input. Whether input_ is set tells if this run holds it now.
 */
#include "agent/run/calls/on_desktop.h"

#include "agent/run/calls/desktop_gate.h"

#include <utility>

namespace zizo {

namespace {

// Nothing is wrong with such a call.
ToolOutcome has_waited_in_vain(const Failure& why) {
    ToolOutcome outcome = tool_error(why);
    outcome.still_waiting = true;
    outcome.data["hint"] =
        "Whoever is busy there will pause. When the rest is done, send the same step again before you stop: "
        "it waits for its turn each time.";
    return outcome;
}

} // namespace

// The input is given back only after look_around, so that nobody else's doings get into the
// picture.
ToolOutcome DesktopTurn::carry_out(const Tool& tool, const ToolCallContext& context, const Json& args) {
    see_who_acted();
    ToolOutcome outcome =
        tool.record.effect == Effect::desktop ? act(tool, context, args) : tool.execute_tool(context, args);
    if (!input_) see_who_acted(); // it may have waited
    look_around(tool, outcome);
    input_.reset();
    return outcome;
}

// What he has broken off before anything was used is begun again when he pauses.
ToolOutcome DesktopTurn::act(const Tool& tool, const ToolCallContext& context, const Json& args) {
    constexpr int most_tries = 5;
    for (int tries = 1;; ++tries) {
        // A stop source that has been used stays stopped, so each try needs a new one.
        stop_ = std::stop_source();
        if (const auto taken = take_input(); !taken) return has_waited_in_vain(taken.error());
        ToolOutcome outcome = act_until_user_does(tool, context, args);
        window_.end_action();
        // The run's own stop is passed on to stop_ as well, so it has to be ruled out before the
        // user's keys are blamed.
        const bool is_broken_off = stop_.stop_requested() && !context.stop.stop_requested();
        if (!is_broken_off || !outcome.failed()) return outcome;
        const bool has_used_any = desktop_.last_use.at >= desktop_.acted_from;
        // Another failure may be a warning that is given only once.
        if (has_used_any || tries == most_tries || outcome.failure_kind != FailureKind::stopped)
            return tool_error(
                "The user has gone on typing, so this was broken off: a part of it may be done.");
        // Let go before the next try, which then waits for the user to pause. After the fifth try
        // the call fails instead.
        input_.reset();
    }
}

// The context is a copy, because its stop token is replaced by one that also heeds the user's
// keys.
ToolOutcome DesktopTurn::act_until_user_does(const Tool& tool, ToolCallContext context, const Json& args) {
    const std::stop_callback pass_on(context.stop, [this] { stop_.request_stop(); });
    context.stop = stop_.get_token();
    const auto seen = how_.look_beforehand ? how_.look_beforehand() : Result<>();
    return seen ? tool.execute_tool(context, args) : tool_error(seen.error());
}

void DesktopTurn::look_around(const Tool& tool, ToolOutcome& outcome) {
    if (how_.look_afterwards) how_.look_afterwards(outcome);
    // Between the actions of one reply the model sees nothing, and the user goes on.
    const bool acts = tool.record.effect == Effect::desktop;
    if (outcome.screenshot)
        window_.note_picture(*outcome.screenshot);
    else if (tool.record.needs_windows || acts)
        window_.look_around(acts ? AgentWindow::Shown::nothing : AgentWindow::Shown::all);
    if (const auto note = window_.note_on_front(); note && outcome.data.is_object())
        outcome.data["in_front"] = *note;
    if (const auto note = window_.note_on_users_keys(); note && outcome.data.is_object())
        outcome.data["users_keys"] = *note;
}

// ---- Mouse and keyboard

void DesktopTurn::see_who_acted() {
    desktop_.others_acted = services_.input.have_others_acted(context_.run_id);
}

Result<> DesktopTurn::take_input() {
    input_.emplace(TRY(wait_for_input(services_, context_, how_.patience_with_user, how_.when_user_is_busy)));
    see_who_acted();
    window_.begin_to_act();
    // The callback holds its own copy of stop_, which shares that try's state. A late key can't
    // stop a later try.
    desktop_.loan->break_off_at_first_key([stop = stop_]() mutable { stop.request_stop(); });
    return {};
}

// If the question fails, the input stays released. Otherwise it is taken back only if it was held
// before.
Result<> DesktopTurn::without_input(const Act& ask) {
    const bool had_input = input_.has_value();
    window_.give_keyboard_back();
    input_.reset();
    TRY(ask());
    return had_input ? take_input() : Result<>();
}

// Acts under the hold that is already there, if there is one, and leaves it to its owner to end.
Result<> DesktopTurn::with_input(const Act& act) {
    if (input_) return act();
    TRY(take_input());
    auto done = act();
    window_.end_action(); // it may take seconds until all is seen that has come of it
    input_.reset();
    return done;
}

} // namespace zizo
