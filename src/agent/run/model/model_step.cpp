/*
 * Gets the model's next turn for a run, and carries it through busy servers, lost connections,
 * oversized conversations and replies that end too early. A step is built from the run and handed
 * to its AgentModel; a failure leads to a wait, to a shorter conversation or back to the caller. A
 * text that was cut off is then continued and put together, and only the whole is searched for
 * calls. Shortening changes the run's history for good, while the turns added for a continuation
 * are taken out again.
 */
#include "agent/run/model/model_step.h"

#include "agent/run/model/cut_off_reply.h"
#include "agent/run/model/settled_calls.h"
#include "agent/run/prompt/notes.h"
#include "agent/state/known_files.h"
#include "agent/state/project.h"
#include "base/text.h"
#include "base/trace.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// Retries after the first attempt, so a failure that may pass is met by at most five attempts.
// Attempts after shortening the conversation don't count.
constexpr int most_retries = 4;

// Refusals are told apart by what the server writes in them where their number does not say it.
constexpr std::string_view quota_phrases[] = {"exceeded your current quota", "check your plan and billing",
                                              "quota_exceeded", "resource_exhausted"};
// These matter for numbers that would otherwise end the step, such as a 400 that says
// "overloaded".
constexpr std::string_view busy_phrases[] = {"high demand", "overloaded", "unavailable",
                                             "please try again later"};
constexpr std::string_view session_phrases[] = {"session expired", "not signed in"};
constexpr std::string_view rate_phrases[] = {"rate limit", "too many requests"};
constexpr std::string_view size_phrases[] = {"payload too large", "request entity too large",
                                             "body exceeded"};

// Only the sentence is put in lower case, so the phrases have to be written that way.
bool says(const Failure& failure, std::span<const std::string_view> phrases) {
    const std::string sentence = lower_case(failure.sentence);
    return std::ranges::any_of(phrases, [&](std::string_view phrase) { return sentence.contains(phrase); });
}

bool is_payload_too_large(const Failure& failure) {
    return failure.status == 413 || says(failure, size_phrases);
}

bool may_pass(const Failure& failure) {
    if (failure.kind == FailureKind::stopped) return false;
    // Before the status is looked at, because a used-up quota may come as a 429 too, and no wait
    // of seconds helps against it.
    if (says(failure, quota_phrases) || says(failure, session_phrases)) return false;
    if (failure.kind != FailureKind::http_status) return true;
    return failure.status == 408 || failure.status == 429 || failure.status >= 500 ||
           says(failure, busy_phrases);
}

// The server's own wish counts first, within limits: 90s becomes 30s, and 0s becomes 1s. Otherwise
// the wait doubles with `retry`, which begins at 0: 3s, 6s, 12s, 24s.
std::chrono::seconds time_to_wait(const Failure& failure, int retry) {
    constexpr std::chrono::seconds least = 1s, most = 30s;
    if (failure.retry_after) return std::clamp(*failure.retry_after, least, most);
    return 3s * (1 << retry);
}

std::string_view reason_to_wait(const Failure& failure) {
    if (failure.status == 429 || says(failure, rate_phrases)) return "Too many requests right now";
    return failure.kind == FailureKind::http_status ? "The model is busy" : "Connection problem";
}

// The task, what he has added, and what he has refused.
std::vector<std::string> what_the_user_has_said(const Run& run) {
    std::vector<std::string> said = {std::string(strip_project_folder_tag(run.task))};
    said.insert(said.end(), run.ledger.user_words.begin(), run.ledger.user_words.end());
    said.insert(said.end(), run.ledger.refused.begin(), run.ledger.refused.end());
    return said;
}

// Most of it are views into the run, so a step is stale as soon as the history changes. That is
// why the loop in take_step builds a new one for each attempt.
ModelStep step_of(const Run& run, Thinking thinking) {
    return {.user = run.user,
            .run_id = run.id,
            .system_instruction = run.prompt.system_instruction,
            .environment = run.prompt.environment,
            .autonomous = run.prompt.autonomous,
            .contents = run.history.pieces(),
            .tools = run.offered.text,
            .tool_names = run.offered.names,
            .thinking = thinking,
            .said_by_user = what_the_user_has_said(run),
            .earlier_answers = run.earlier_answers};
}

// First in what is old, and then in the newest results, which the model hasn't seen yet. False: there is
// none.
bool make_room(Run& run, bool is_old_shortened) {
    // The old steps were compacted the first time, so what is left to cut is new. Files among
    // these results are no longer in the conversation as they were read, so the record of what the
    // model knows of them has to go as well.
    if (is_old_shortened) {
        const bool is_shorter = run.history.halve_newest_results();
        if (is_shorter) run.services.known_files.forget(run.mandate->id);
        return is_shorter;
    }
    run.remark("The conversation got too large - compacting older steps and retrying…");
    run.history.drop_old_screenshots(1);
    run.history.trim_results(1);
    run.history.compact(ledger_progress_summary(run.ledger, 30), true);
    return true;
}

Result<Json> take_step(Run& run, Thinking thinking) {
    bool made_room = false;
    for (int retry = 0;;) {
        const ModelStep step = step_of(run, thinking);
        auto reply = run.services.model.take_step(step, run.stop);
        trace("run: {}, step {}, {} tools offered: the model {}", run.id, run.watch.steps(),
              step.tool_names.size(),
              reply ? "has answered" : fmt::format("failed with status {}", reply.error().status));
        if (reply && bool_member(*reply, "cutResults") == true)
            run.services.known_files.forget(run.mandate->id); // it has read only the ends of some
        if (reply) return reply;
        const Failure& failure = reply.error();

        if (is_payload_too_large(failure)) {
            // The exchange gives false for the first refusal and true for each later one. The loop
            // ends when make_room finds nothing more to halve.
            if (!make_room(run, std::exchange(made_room, true))) return reply;
            continue;
        }
        if (retry == most_retries || !may_pass(failure) ||
            !run.services.model.is_worth_asking_again(step, failure))
            return reply;

        const auto wait = time_to_wait(failure, retry);
        // Counted before the remark, so that the first retry is shown as 1/4.
        ++retry;
        run.remark(fmt::format("{} ({}). Retrying in {}s… ({}/{})", reason_to_wait(failure),
                               truncate_chars_note(failure.sentence, 120), wait.count(), retry,
                               most_retries));
        if (!run.services.clock.sleep(wait, run.stop)) return fail("Stopped", FailureKind::stopped);
        run.remark("Trying again");
    }
}

// Each reply has a length limit, at which it may have come no further than "Now I write the file". The parts
// of one turn are put together, and the conversation never shows that there were several.
Result<Json> go_on(Run& run, Json reply) {
    constexpr int most_times = 3;
    // Each continuation starts from this copy, with all the text so far as one model turn and the
    // note after it. Without the reset, the earlier pieces would stand there twice.
    const Conversation before = run.history;
    for (int times = 0; times < most_times && can_go_on(reply); ++times) {
        const std::string said = said_in(reply);
        run.history = before;
        run.history.add_model_turn({Json{{"text", said}}});
        run.history.add_note(notes::cut_off);
        auto rest = take_step(run, Thinking::usual);
        if (!rest && run.is_stopped()) return rest;
        // What has been said so far is still of use, so a failure other than a stop ends only the
        // continuing. The reply is then still marked as cut off.
        if (!rest) break;
        // All but the parts comes from the newest piece, its `cutOff` too, and by that the loop
        // sees whether to go on.
        reply = put_together(said, std::move(*rest));
    }
    run.history = before;
    return reply;
}

} // namespace

Result<Json> agent_step_with_retry(Run& run, Thinking thinking) {
    Json reply = TRY(take_step(run, thinking));
    if (can_go_on(reply)) reply = TRY(go_on(run, std::move(reply)));
    run.is_cut_off = is_cut_off(reply);
    // Only now, since a written call counts only at the end of the text, and that end may have
    // come with the last piece.
    settle_calls(run, reply);
    return reply;
}

} // namespace zizo
