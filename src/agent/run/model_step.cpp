/*
 * Asks the backend for a run's next turn, and tries again where that may help. Each attempt builds
 * its request from the run as it is then, and reports to the connection's record how it went. A
 * failure is either answered by compacting the history, which happens at most once in a step, or
 * by a growing wait, or it goes back to the caller. The wait ends early when the run is stopped.
 */
#include "agent/run/model_step.h"

#include "agent/state/connection_health.h"
#include "backend/agent_model.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

namespace zizo {

namespace {

// Counts the waits, not the attempts: with the first one there may be five, and one more after
// compacting.
constexpr int most_retries = 4;
constexpr std::uint32_t deeper_thinking = 1024;

// What this program can do, for the server, which adds its own instructions to ours.
constexpr std::array<std::string_view, 13> capabilities = {"structured_run_command",
                                                           "type_text_modes",
                                                           "checkpoint_resume",
                                                           "element_tools",
                                                           "background_jobs",
                                                           "sub_agents",
                                                           "edit_diagnostics",
                                                           "output_spill",
                                                           "guard",
                                                           "goal_mode",
                                                           "workspace_tools",
                                                           "research_model",
                                                           "batched_actions"};

// Refusals are told apart by what the server writes in them where their number does not say it.
constexpr std::string_view quota_phrases[] = {"exceeded your current quota", "check your plan and billing",
                                              "quota_exceeded", "resource_exhausted"};
// Looked for only when the status doesn't already allow a retry.
constexpr std::string_view busy_phrases[] = {"high demand", "overloaded", "unavailable",
                                             "please try again later"};
constexpr std::string_view session_phrases[] = {"session expired", "not signed in"};
constexpr std::string_view rate_phrases[] = {"rate limit", "too many requests"};
constexpr std::string_view size_phrases[] = {"payload too large", "request entity too large",
                                             "body exceeded"};

// The phrases are compared as they stand, so a new one has to be in lower case.
bool says(const Failure& failure, std::span<const std::string_view> phrases) {
    const std::string sentence = lower_case(failure.sentence);
    return std::ranges::any_of(phrases, [&](std::string_view phrase) { return sentence.contains(phrase); });
}

// Some servers tell it only in words, under another number than 413.
bool is_payload_too_large(const Failure& failure) {
    return failure.status == 413 || says(failure, size_phrases);
}

// Without a signed-in user no attempt can do better. Quota and session come before the status, so
// a 429 for a used-up quota is final, while a plain 429 is tried again. Whatever is no HTTP
// status, such as a lost connection, may pass.
bool may_pass(const Failure& failure, bool signed_in) {
    if (!signed_in || failure.kind == FailureKind::stopped) return false;
    if (says(failure, quota_phrases) || says(failure, session_phrases)) return false;
    if (failure.kind != FailureKind::http_status) return true;
    return failure.status == 408 || failure.status == 429 || failure.status >= 500 ||
           says(failure, busy_phrases);
}

// With no word from the server the waits are 3s, 6s, 12s and 24s for `retry` from 0 to 3. A wish
// of the server is held between 1s and 30s, so that it can neither make the loop spin nor block
// the run for long.
std::chrono::seconds time_to_wait(const Failure& failure, int retry) {
    constexpr std::chrono::seconds least = 1s, most = 30s;
    if (failure.retry_after) return std::clamp(*failure.retry_after, least, most);
    return 3s * (1 << retry);
}

// The rate limit comes first, as it too is an HTTP status and would otherwise be shown as a busy
// model.
std::string_view reason_to_wait(const Failure& failure) {
    if (failure.status == 429 || says(failure, rate_phrases)) return "Too many requests right now";
    return failure.kind == FailureKind::http_status ? "The model is busy" : "Connection problem";
}

AgentStepRequest request_for(const Run& run, Thinking thinking) {
    const RunPromptContext& prompt = run.prompt;
    AgentStepRequest request{.system = prompt.system_instruction,
                             .contents = run.history.pieces(),
                             .tools = run.offered.text,
                             .profile = "desktop"};
    request.prompt_context = {{"autonomous", prompt.autonomous},
                              {"toolNames", run.offered.names},
                              {"capabilities", capabilities},
                              {"environment", prompt.environment},
                              {"clientVersion", run.services.version}};
    // Otherwise the budget is not set, and the request's default holds.
    if (thinking == Thinking::deeper) request.thinking_budget = deeper_thinking;
    return request;
}

Result<Json> ask_backend(const Run& run, Thinking thinking) {
    // Both names refer to the run's own services; nothing is copied.
    const auto& [services, clock] = std::tie(run.services, run.services.clock);
    const auto start = clock.steady_now();
    auto reply = backend_agent_step(services.backend, request_for(run, thinking), run.stop);
    if (reply) {
        const auto taken = std::chrono::duration_cast<Milliseconds>(clock.steady_now() - start);
        services.connection.record_success(services.backend.base_url(), taken,
                                           text_member(*reply, "promptVersion"));
    } else if (reply.error().kind != FailureKind::stopped &&
               (reply.error().kind != FailureKind::http_status || reply.error().status >= 500)) {
        // A stop and a status below 500 are not noted: with a 404 the server has answered, so the
        // connection works. A 502 counts against it.
        services.connection.record_failure(services.backend.base_url(), reply.error().sentence);
    }
    return reply;
}

void make_room(Run& run) {
    run.tell("thinking", "The conversation got too large - compacting older steps and retrying…");
    run.history.drop_old_screenshots(1);
    run.history.trim_results(1);
    // The summary comes from the ledger and not from the history, so it doesn't depend on what the
    // two lines above have cut.
    run.history.compact(ledger_progress_summary(run.ledger, 30), true);
}

} // namespace

Result<Json> agent_step_with_retry(Run& run, Thinking thinking) {
    // Outside the loop, so that it holds for the whole step.
    bool made_room = false;
    for (int retry = 0;;) {
        auto reply = ask_backend(run, thinking);
        if (reply) return reply;
        const Failure& failure = reply.error();

        if (is_payload_too_large(failure)) {
            // Compacting has been tried already and was not enough; doing the same again could go
            // on without end.
            if (std::exchange(made_room, true)) return reply;
            make_room(run);
            // Asks at once and leaves `retry` as it is, since the request has changed and no wait
            // is needed.
            continue;
        }
        // The sign-in is read anew after each failure, because it may have ended during a wait.
        if (retry == most_retries || !may_pass(failure, run.services.backend.is_signed_in())) return reply;

        // Worked out before counting up, so the first wait is 3s while the message says 1/4.
        const auto wait = time_to_wait(failure, retry);
        ++retry;
        run.tell("thinking",
                 fmt::format("{} ({}). Retrying in {}s… ({}/{})", reason_to_wait(failure),
                             truncate_chars_note(failure.sentence, 120), wait.count(), retry, most_retries));
        // False means that the run was stopped during the wait, which the caller gets as such and
        // not as the server's failure.
        if (!run.services.clock.sleep(wait, run.stop)) return fail("Stopped", FailureKind::stopped);
    }
}

} // namespace zizo
