#include "agent/run/ending.h"

#include "agent/run/left_behind.h"
#include "agent/run/model/model_step.h"
#include "agent/run/prompt/notes.h"
#include "agent/run/prompt/phrases.h"
#include "agent/state/checkpoint.h"
#include "base/outside_text.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "base/trace.h"
#include "models/completion.h"
#include "models/written_calls.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// With these it is guessed whether to ask the model once more, and whether a failure is what the user has
// asked about. In another language he is told a little more.
constexpr std::string_view done_claims[] = {
    "done",     "complete",  "completed", "finished",   "success",    "successful", "successfully",
    "sent",     "posted",    "published", "added",      "saved",      "submitted",  "created",
    "updated",  "filled",    "booked",    "ordered",    "scheduled",  "replied",    "uploaded",
    "all set",  "installed", "fixed",     "edited",     "wrote",      "written",    "moved",
    "renamed",  "deleted",   "removed",   "downloaded", "configured", "deployed",   "committed",
    "resolved", "is now",    "are now"};
constexpr std::string_view tells_of_failure[] = {
    "couldn't",    "could not",    "couldnt",    "unable",    "failed",          "cannot",
    "can't",       "cant",         "blocked",    "not able",  "wasn't able",     "was not able",
    "didn't work", "did not work", "impossible", "no way to", "wasn't possible", "fails",
    "failing",     "error",        "does not"};
constexpr std::string_view action_verbs[] = {
    "send",     "post",    "reply",    "respond",  "fill",      "submit",    "add",      "create",
    "book",     "order",   "buy",      "click",    "type",      "write",     "upload",   "delete",
    "remove",   "sign up", "register", "apply",    "schedule",  "subscribe", "publish",  "save",
    "update",   "change",  "set up",   "setup",    "enable",    "disable",   "install",  "uninstall",
    "move",     "rename",  "edit",     "fix",      "run",       "build",     "start",    "launch",
    "download", "copy",    "commit",   "deploy",   "configure", "implement", "refactor", "make",
    "generate", "open",    "close",    "organize", "clean",     "convert"};

constexpr std::string_view invitation = "\n\n_(Say \"continue\" to pick up from here.)_";

std::string unfinished_steps(const RunLedger& ledger) {
    std::vector<std::string> steps;
    for (std::size_t i = ledger.plan_done; i < ledger.plan.size(); ++i)
        steps.push_back("\"" + truncate_ellipsis(ledger.plan[i], 80) + "\"");
    return fmt::format(notes::plan_unfinished, steps.size(), join(steps, ", "), ledger.plan.size());
}

// "Shall I wait until you have saved it?" claims nothing.
std::string without_questions(std::string_view text) {
    static const RegularExpression question(R"((?:[^.!?\n]|[.!?](?=\S))*\?(?=\s|$))");
    return question.replace_all(text, "");
}

bool begins_with_any(std::string_view answer, std::span<const std::string_view> phrases) {
    return contains_any_phrase(text_match_key(first_characters(answer, 400)), phrases);
}

bool claims_success(std::string_view answer) {
    return begins_with_any(without_questions(answer), done_claims);
}

bool claims_what_it_has_not_done(const Run& run, std::string_view answer) {
    return run.ledger.effects == 0 && claims_success(answer) &&
           contains_any_phrase(text_match_key(strip_project_folder_tag(run.task)), action_verbs);
}

// What speaks against an answer, seen against what the run really did. A no is never argued with.
std::vector<std::string> concerns(const Run& run, std::string_view answer) {
    constexpr std::uint64_t early = 14;
    const RunLedger& ledger = run.ledger;
    if (run.standing.is_forbidden()) return {};

    const bool is_first_check = run.completion_checks == 0;
    std::vector<std::string> found;
    for (LeftBehind& left : left_behind(run))
        if (!left.for_model.empty() && (is_first_check || left.kind != LeftBehind::Kind::remark))
            found.push_back(std::move(left.for_model));
    if (run.standing.undone() && ledger.steps <= early) found.push_back(notes::gives_up_early);
    if (run.standing.was_forbidden()) return found;
    if (const auto& unseen = run.standing.unseen())
        found.push_back(fmt::format(notes::unseen_effect, *unseen));
    if (found.empty() && claims_what_it_has_not_done(run, answer)) found.push_back(notes::nothing_changed);
    // The last step may be the answer itself.
    if (is_first_check && ledger.plan.size() > ledger.plan_done && claims_success(answer))
        found.push_back(unfinished_steps(ledger));
    return found;
}

// None: it has meant no call, or has been asked.
const char* note_on_written_call(const Run& run, const std::string& answer) {
    if (run.asked_for_a_call || !run.watch.has_steps_left()) return nullptr;
    if (calls_at_the_end(answer, run.offered.names))
        return run.is_cut_off ? notes::cut_off_in_a_call : notes::written_call;
    return is_call_in_fence(answer, run.offered.names) ? notes::written_call : nullptr;
}

// Not when the model had nothing to add to the last check.
bool may_be_checked(const Run& run) {
    constexpr int most_checks = 2;
    return run.completion_checks < most_checks && run.watch.has_steps_left() &&
           (!run.checked_answer || run.ledger.tool_calls > run.checked_answer->tool_calls);
}

// A plan and its goal are as old as they are; what the user said later may have changed them.
std::string goal_and_later_words(const RunLedger& ledger) {
    std::string text =
        ledger.done_when.empty() ? "" : fmt::format("Definition of done: {}\n", ledger.done_when);
    const auto later = std::span(ledger.user_words).subspan(ledger.words_before_plan);
    if (!later.empty())
        text += fmt::format(notes::said_since_plan,
                            join(std::vector<std::string>(later.begin(), later.end()), "\n- "));
    return text;
}

void hold_completion_check(Run& run, const std::string& answer, const std::vector<std::string>& concerns) {
    trace("run: {} has to check its answer, against which {} things speak", run.id, concerns.size());
    ++run.completion_checks;
    run.checked_answer = {answer, run.ledger.tool_calls};
    run.standing.look_is_asked_for();
    run.think_next = true;
    run.tell_phase_summary();
    run.remark("Checking the result before finishing…");
    run.history.add_note(
        fmt::format(notes::completion_check, goal_and_later_words(run.ledger), join(concerns, "\n- ")));
}

// The newer one, unless it only confirms the other: what the model had found out stands there.
std::string last_answer(const Run& run, const std::string& answer) {
    if (!run.checked_answer) return answer;
    const auto& [before, tool_calls] = *run.checked_answer;
    const bool only_confirms =
        run.ledger.tool_calls == tool_calls && (run.ledger.effects > 0 || run.standing.has_failed());
    return only_confirms && before.size() > answer.size() ? before : answer;
}

std::string stopped_early_answer(const RunLedger& ledger, std::string_view reason) {
    std::string answer = fmt::format("I stopped before finishing - {}.", reason);
    if (const std::string summary = ledger_progress_summary(ledger, 12); !summary.empty())
        answer += "\n\n" + summary;
    return answer + std::string(invitation);
}

std::string in_a_row(const std::vector<std::string>& sentences) {
    std::string text;
    for (const std::string& sentence : sentences)
        text.append(text.empty() ? "" : text.ends_with('.') ? " " : ". ").append(sentence);
    return text;
}

// What keeps an answer from being a success.
std::optional<std::string> shortfall_of(const Run& run, const std::vector<LeftBehind>& all_left) {
    std::vector<std::string> reasons;
    if (run.is_cut_off) reasons.emplace_back("The answer was cut off here.");
    for (const LeftBehind& left : all_left)
        if (left.kind != LeftBehind::Kind::remark) reasons.push_back(left.for_user);
    return reasons.empty() ? std::nullopt : std::optional(in_a_row(reasons));
}

// Who asks which tests fail has got his answer.
bool may_be_the_answer(const LeftBehind& left) {
    return left.kind == LeftBehind::Kind::remark || left.may_be_the_answer;
}

// Where nothing was changed there is nothing to tick off, nor anything that was left half done.
Ending ending_of(const Run& run, const RunEnd& end, const std::vector<LeftBehind>& left) {
    const auto is_half_done = [](const LeftBehind& one) { return one.kind == LeftBehind::Kind::half_done; };
    if (!run.is_cut_off && run.ledger.effects == 0 && std::ranges::none_of(left, is_half_done))
        return Ending::answered;
    return end.is_success() ? Ending::done : Ending::fell_short;
}

std::vector<RunningJob> still_running(const std::vector<JobSummary>& jobs) {
    std::vector<RunningJob> running;
    for (const JobSummary& job : jobs)
        if (job.running) running.push_back({job.job_id, job.name, job.command});
    return running;
}

void tell_end(Run& run, Ending ending, std::string message, std::optional<std::string> reason = {}) {
    auto jobs = run.services.jobs();
    std::erase_if(jobs, [&](const JobSummary& job) {
        return is_helper(run.id) ? job.source != run.id : job.mandate != run.mandate->id;
    });
    run.tell_phase_summary();
    run.tell({.kind = "done",
              .message = std::move(message),
              .subject = std::move(reason),
              .end = ending,
              .still_running = still_running(jobs)});
}

RunEnd stopped_without_report(Run& run, const std::string& reason) {
    run.write_checkpoint("incomplete");
    tell_end(run, Ending::unfinished, "Stopped before finishing", reason);
    return {RunEnd::Kind::incomplete, stopped_early_answer(run.ledger, reason)};
}

std::string text_of_reply(const Json& reply) {
    std::vector<std::string> texts;
    if (const Json* parts = member(reply, "parts"); parts && parts->is_array())
        for (const Json& part : *parts)
            if (const auto text = text_member(part, "text"); text && !is_blank(*text))
                texts.emplace_back(trim(*text));
    return join(texts, "\n\n");
}

std::string named(const std::vector<JobSummary>& jobs) {
    std::vector<std::string> names;
    for (const JobSummary& job : jobs)
        names.push_back(fmt::format("{} (`{}`)", job.name, job.command));
    return join(names, ", ");
}

std::string stopped_answer(const Run& run, LaterSteps later_steps, const BackgroundJobs::Left& jobs) {
    std::vector<std::string> half_done;
    if (!run.half_done.empty()) half_done.push_back(run.half_done);
    if (!jobs.ended.empty()) half_done.push_back(named(jobs.ended));
    std::string answer =
        !half_done.empty()
            ? "⏹ Stopped at your request. This was under way, and a part of it may be done: " +
                  join(half_done, ", ")
        : later_steps == LaterSteps::skipped
            ? "⏹ Stopped at your request. I've halted the task - later steps were not run."
            : "⏹ Stopped at your request. I've halted the task - nothing further was done.";
    if (!jobs.running.empty()) answer += "\n\nStill running: " + named(jobs.running);
    return answer;
}

} // namespace

std::optional<RunEnd> consider_answer(Run& run, const std::string& answer) {
    if (const char* note = note_on_written_call(run, answer)) {
        run.asked_for_a_call = true;
        run.history.add_note(note);
        return std::nullopt;
    }
    if (may_be_checked(run)) {
        if (const auto found = concerns(run, answer); !found.empty()) {
            hold_completion_check(run, answer, found);
            return std::nullopt;
        }
    }
    if (const auto updates = run.services.runs.take_last_updates(run.id); !updates.empty()) {
        run.watch.grant_a_step();
        run.hear(updates, fmt::format(notes::update_after_answer, truncate_chars_note(answer, 1500),
                                      join(updates, "\n")));
        return std::nullopt;
    }
    const auto left = left_behind(run);
    RunEnd end{RunEnd::Kind::done, last_answer(run, answer), shortfall_of(run, left)};
    const Ending ending = ending_of(run, end, left);
    std::string remark = end.shortfall.value_or("");
    if (ending == Ending::answered && std::ranges::all_of(left, may_be_the_answer) &&
        !claims_success(end.text)) {
        end.shortfall.reset();
        if (begins_with_any(end.text, tells_of_failure)) remark.clear();
    }
    // Models also claim what was not allowed, and later runs read it. A helper's caller is told by itself.
    if (!remark.empty() && !(end.shortfall && is_helper(run.id)))
        end.text = with_remark(std::move(end.text), remark);
    tell_end(run, ending, "Done");
    run.services.checkpoints.delete_run_ledger(run.id);
    return end;
}

RunEnd stopped_by_user(Run& run, LaterSteps later_steps) {
    // A helper's jobs are the main run's too.
    const auto jobs = is_helper(run.id) ? BackgroundJobs::Left() : run.services.end_jobs(run.mandate->id);
    // What it had no time to heed holds for whoever goes on with the task. The page gives it back, too.
    std::ranges::move(run.services.runs.take_last_updates(run.id), std::back_inserter(run.ledger.user_words));
    run.write_checkpoint("cancelled");
    run.tell_phase_summary();
    run.tell({.kind = "done",
              .message = "Stopped",
              .end = Ending::stopped,
              .still_running = still_running(jobs.running)});
    return {RunEnd::Kind::cancelled, stopped_answer(run, later_steps, jobs)};
}

RunEnd wrap_up(Run& run, const std::string& reason) {
    trace("run: {} stops, since {}", run.id, reason);
    run.tell_phase_summary();
    run.tell({.kind = "thinking",
              .message = "Wrapping up: " + reason,
              .subject = reason,
              .remark = Remark::wrapping_up});
    // Whoever has more to say from now on is told that it comes too late.
    for (auto updates = run.services.runs.take_last_updates(run.id); !updates.empty();
         updates = run.services.runs.take_last_updates(run.id))
        run.hear(updates, fmt::format(notes::user_update, join(updates, "\n")));
    run.write_checkpoint("incomplete");
    run.history.add_note(fmt::format(notes::wrap_up, reason));
    run.history.drop_old_screenshots(1);
    run.offered = OfferedTools(Json::array());
    const auto reply = agent_step_with_retry(run, Thinking::usual);
    if (run.is_stopped()) return stopped_by_user(run);
    const std::string report = reply ? text_of_reply(*reply) : "";
    if (report.empty()) return stopped_without_report(run, reason);
    tell_end(run, Ending::unfinished, "Stopped before finishing");
    return {RunEnd::Kind::incomplete, report + std::string(invitation)};
}

RunEnd model_failed(Run& run, const Failure& failure) {
    if (run.is_stopped()) return stopped_by_user(run);
    if (run.ledger.tool_calls == 0) return {RunEnd::Kind::failed, failure.sentence};
    run.tell_phase_summary();
    run.tell({.kind = "error", .message = truncate_chars_note(failure.sentence, 200)});
    return stopped_without_report(
        run, fmt::format("the AI service kept failing ({})", truncate_ellipsis(failure.sentence, 160)));
}

RunEnd model_fell_silent(Run& run) {
    if (run.ledger.tool_calls == 0)
        return {RunEnd::Kind::failed,
                "The model kept returning empty responses. This can happen under heavy load - wait a moment "
                "and try again, or try a smaller/more specific task."};
    return stopped_without_report(run, "the AI kept returning empty responses");
}

} // namespace zizo
