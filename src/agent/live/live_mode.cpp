/*
 * Carries out a task that begins with /live, in one or more live sessions with a model.
 * live_task_in recognizes it, and agent_run_live checks it, has live_mode_run do it and turns the
 * end into a reply or a failure. live_mode_run prepares a LiveRun, which holds what must outlast a
 * dropped connection, such as the ledger, the actions and the number of reconnects. hold_sessions
 * then fetches a token and opens a session, again and again, until one ends for good.
 */
#include "agent/live/live_mode.h"

#include "agent/live/live_session.h"
#include "agent/live/live_tools.h"
#include "agent/progress.h"
#include "agent/run/presence.h"
#include "agent/run/prompt/first_turn.h"
#include "agent/run/prompt/instructions.h"
#include "agent/run/resume.h"
#include "agent/state/checkpoint.h"
#include "agent/state/past_tasks.h"
#include "base/log.h"
#include "base/text.h"
#include "base/waiting.h"
#include "desktop/agent_window.h"
#include "models/completion.h"

#include <fmt/format.h>

namespace zizo {

namespace {

// Counted in run.reconnects: with 4, hold_sessions gives up when the count reaches 5.
constexpr int most_reconnects = 4;

// What follows, when the text begins with that word.
std::optional<std::string_view> after_word(std::string_view text, std::string_view word) {
    text = trim_start(text);
    if (!equal_ignoring_ascii_case(text.substr(0, word.size()), word)) return std::nullopt;
    text.remove_prefix(word.size());
    // The word has to end there: "/live" is found in "/live open it" but not in "/lively". The
    // space stays in the rest, and the next call trims it.
    return text.empty() || text[0] == ' ' || text[0] == '\n' ? std::optional(text) : std::nullopt;
}

std::string live_result_summary(std::string text, const LiveRun& run) {
    if (run.actions.empty()) return text;
    // last() must not be asked for more than there is, hence the smaller of the size and 12. The
    // total comes from action_count, not from this list.
    const auto newest = std::span(run.actions).last(std::min<std::size_t>(run.actions.size(), 12));
    text += fmt::format(" {} action(s) were taken; the last ones: {}.", run.action_count, join(newest, ", "));
    if (!run.last_said.empty())
        text += fmt::format(" Zizo last said: \"{}\"", truncate_chars_note(run.last_said, 300));
    return text;
}

// It sees for itself whether an action has failed, but not what it was never allowed to do.
RunEnd finished(const LiveRun& run, std::string text) {
    // The run still ends as done if something was forbidden, but the reason is added to the text
    // and also kept by itself.
    const auto& undone = run.standing.undone();
    const auto forbidden = std::ranges::find_if(undone, &Standing::Undone::was_forbidden);
    if (forbidden == undone.end()) return {RunEnd::Kind::done, std::move(text)};
    std::string reason = sentence_about(*forbidden);
    // Braces are evaluated from left to right, so the remark has used the reason before it is
    // moved away.
    return {RunEnd::Kind::done, with_remark(std::move(text), reason), std::move(reason)};
}

RunEnd stopped(const LiveRun& run) {
    return {RunEnd::Kind::cancelled, live_result_summary("Live session stopped.", run)};
}

RunEnd failed(const LiveRun& run, std::string why) {
    return {RunEnd::Kind::failed, live_result_summary(std::move(why), run)};
}

Result<LiveToken> fetch_token(const LiveRun& run, bool browser_linked) {
    const RunServices& services = run.services;
    Json names = Json::array();
    // The names are those of the compatible dialect, whichever dialect hold_sessions is about to
    // use.
    for (const Json& tool : live_tool_declarations(services.tools, LiveDialect::compatible, browser_linked))
        names.push_back(tool["name"]);
    const Json context = {{"voice", run.with_voice},
                          {"toolNames", names},
                          {"environment", environment_block(services.guard_settings, services.clock)}};
    // TRY hands on a failed request as it is. A request that succeeds without a token means that
    // the backend offers no live mode, and gets the sentence below.
    if (auto token = TRY(backend_live_token(run.user, context, run.stop))) return std::move(*token);
    return fail("Live mode is not available on Rudi Ruru yet (it needs the /api/agent/live-token update, and "
                "GEMINI_LIVE_ENABLED must not be 0). Run the task without Live mode.");
}

RunEnd hold_sessions(LiveRun& run, bool browser_linked) {
    LiveDialect dialect = LiveDialect::blocking;
    while (true) {
        const auto token = fetch_token(run, browser_linked);
        // Asked before the token is looked at, because a stop can also make the request fail, and
        // that should end as stopped rather than failed.
        if (run.stop.stop_requested()) return stopped(run);
        // An unreachable backend is treated as a dropped connection after the first reconnect,
        // when the network may just be gone for a while. On the first try it ends the run at once.
        const bool is_away = !token && run.reconnects > 0 && token.error().kind == FailureKind::unreachable;
        if (!token && !is_away) return {RunEnd::Kind::failed, token.error().sentence};

        LiveEnd end = is_away
                          ? LiveEnd{LiveEnd::Kind::dropped, token.error().sentence}
                          : live_session(run, *token,
                                         live_tool_declarations(run.services.tools, dialect, browser_linked));
        if (end.kind == LiveEnd::Kind::finished) return finished(run, std::move(end.text));
        if (end.kind == LiveEnd::Kind::stopped) return stopped(run);
        // A refused setup is tried once more in the compatible dialect, with a new token, no wait
        // and no reconnect counted. After task_sent this is no longer done, and a second refusal
        // falls through to the failure below.
        if (end.kind == LiveEnd::Kind::refused && dialect == LiveDialect::blocking && !run.task_sent) {
            log("live", fmt::format("setup refused ({}), retrying in compat mode", end.text));
            dialect = LiveDialect::compatible;
            continue;
        }
        if (end.kind != LiveEnd::Kind::dropped) return failed(run, std::move(end.text));
        if (++run.reconnects > most_reconnects || run.is_out_of_time())
            return failed(run, fmt::format("The live connection kept dropping ({}).", end.text));
        emit_remark(run.services.events, run.id, "Reconnecting the live session…");
        // The wait grows with the count: 1, 2, 3, then 4 seconds. A stop cuts it short.
        if (!run.services.clock.sleep(run.reconnects * 1s, run.stop)) return stopped(run);
    }
}

void tell_end(const LiveRun& run, const RunEnd& end) {
    const bool is_done = end.kind == RunEnd::Kind::done;
    // The surface is what stands before the colon: "chat:7" gives "chat", and an id without a
    // colon is taken whole.
    run.services.usage_events.analytics_queue_event("agent_live_end",
                                                    {{"surface", run.id.substr(0, run.id.find(':'))},
                                                     {"voice", run.with_voice},
                                                     {"status", is_done ? "done" : "stopped"}});
    // A failure is counted above but gets no closing progress here. A cancelled run does, as
    // Stopped.
    if (end.kind == RunEnd::Kind::failed) return;
    // Done needs two things: an end that counts as a success, and a report in run.done that says
    // so, too. A run that ended as done without them fell short.
    const Ending ending = !is_done                                            ? Ending::stopped
                          : end.is_success() && run.done && run.done->success ? Ending::done
                                                                              : Ending::fell_short;
    emit_agent_progress(
        run.services.events,
        {.source = run.id, .kind = "done", .message = is_done ? "Done" : "Stopped", .end = ending});
}

} // namespace

// "/live voice read my mail" gives the text "read my mail" with voice; "/live voices" gives
// "voices" without. "/live" alone gives an empty text, which agent_run_live turns down.
std::optional<LiveTask> live_task_in(std::string_view task) {
    const auto live = after_word(task, "/live");
    if (!live) return std::nullopt;
    const auto spoken = after_word(*live, "voice");
    return LiveTask{std::string(trim(spoken.value_or(*live))), spoken.has_value()};
}

RunEnd live_mode_run(const LiveServices& services, AgentRunRequest request, const LiveTask& task,
                     std::stop_token stop) {
    // A reference into the request, so the request must not be moved as a whole while this runs;
    // just its registration is taken out below.
    const std::string& id = request.source;
    const Presence presence(services.run, id, task.text, std::move(request.registration));
    // Three things can stop the run: its presence, the user's leaving and the caller. They are
    // joined in two steps, and the run sees one token.
    const AnyStop by_user(presence.stop(), request.user.until_he_leaves());
    const AnyStop any_stop(by_user.token(), std::move(stop));

    LiveRun run{services.run, request.user, id, task.text, task.voice, any_stop.token()};
    const TaskPlace place{id, request.conversation_id.value_or(""), request.user.user_id()};
    go_on_from_earlier_tasks(services.run, place, run.ledger, *run.mandate);
    // From now on "continue" means no task that was stopped here before.
    services.run.checkpoints.delete_run_ledger(id);
    // Noted as running before the work begins and again with its end below, so a task that is cut
    // off in between still has an entry.
    services.run.past_tasks.keep(*run.mandate, place, task.text, "running", run.ledger);
    run.conversation = recent_conversation(services.run, request, run.stop).text;
    AgentWindow(services.run.windows, run.desktop).begin_in(request.target_window);
    emit_agent_progress(services.run.events, {id, "plan", run.status()});
    if (task.voice)
        run.voice.open(
            services.audio, [&](std::string line) { emit_remark(services.run.events, id, std::move(line)); },
            run.stop);
    // Asked after open(), so that the microphone is shown if it really listens and not merely
    // because voice was wanted.
    if (run.voice.is_listening()) services.run.notice.shield_show_microphone(id);

    RunEnd end = hold_sessions(run, services.run.browser_link().paired);
    AgentWindow(services.run.windows, run.desktop).give_keyboard_back();
    services.run.past_tasks.keep(*run.mandate, place, task.text, name_of(end.kind), run.ledger);
    // run ends with this function, so the end takes along what a later task may go on from.
    end.mandate = run.mandate->id;
    end.ledger = run.ledger;
    tell_end(run, end);
    return end;
}

Result<ChatReply> agent_run_live(const LiveServices& services, OpenConversation& open,
                                 const OpenConversation::Turn& turn, AgentRunRequest request,
                                 const LiveTask& task, std::stop_token stop) {
    // The first check is for the whole message, the second for what is left of it behind /live.
    if (is_blank(request.task)) return fail("Empty task.");
    if (is_blank(task.text))
        return fail("Say what Zizo should do live, e.g. /live open my inbox and archive the newsletters.");
    request.conversation_id = turn.conversation;
    // Copied, because the request is moved into the run and the failure still needs its source.
    const std::string source = request.source;
    RunEnd end = live_mode_run(services, std::move(request), task, std::move(stop));
    // A stopped run goes this way as well as a failed one.
    if (end.kind != RunEnd::Kind::done)
        return failure_of_run(services.run, open, turn, source, task.text, std::move(end));
    return answer_of_run(services.run, open, turn, task.text, std::move(end));
}

} // namespace zizo
