#include "agent/run/ending.h"

#include "agent/run/left_behind.h"
#include "agent/run/model/model_step.h"
#include "agent/run/prompt/notes.h"
#include "agent/run/prompt/phrases.h"
#include "agent/state/checkpoint.h"
#include "agent/state/project.h"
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

// With these it is guessed whether an answer claims what was ordered and not done.
constexpr std::string_view done_claims =
    "done|complete|completed|finished|success|successful|successfully|sent|posted|published|added|saved|"
    "submitted|created|updated|filled|booked|ordered|scheduled|replied|uploaded|all set|installed|fixed|"
    "edited|wrote|written|moved|renamed|deleted|removed|downloaded|configured|deployed|committed|resolved|"
    "is now|are now|copied|converted|replaced|formatted|sorted|printed|merged|pushed";
constexpr std::string_view action_verbs =
    "send|post|reply|respond|fill|submit|add|create|book|order|buy|click|type|write|upload|delete|remove|"
    "sign up|register|apply|schedule|subscribe|publish|save|update|change|set up|setup|enable|disable|"
    "install|uninstall|move|rename|edit|fix|run|build|start|launch|download|copy|commit|deploy|configure|"
    "implement|refactor|make|generate|open|close|organize|clean|convert|replace|format|sort|print|merge|"
    "push";

constexpr std::string_view invitation = "\n\n_(Say \"continue\" to pick up from here.)_";

constexpr std::string_view rest_of_sentence = R"((?:[^.!?\n]|[.!?](?=\S))*)"; // "report.txt" ends none

std::string without_questions(std::string_view text) {
    static const RegularExpression question(fmt::format(R"({}\?(?=\s|$))", rest_of_sentence));
    return question.replace_all(text, "");
}

// "How do I save it?" orders nothing, nor does "Find out why the build fails". A text is no deed where the
// answer may hold it: a letter, a sentence that the task brings along, or a plan, which takes some lines.
// Where it holds none, "Let Tom know that I'm late" orders to send one.
bool orders_a_deed(std::string_view task, std::string_view answer_as_text) {
    constexpr auto any_case = RegularExpression::Case::ignored;
    static const RegularExpression request(R"(\b(can|could|would) you\b)", any_case),
        no_order(
            fmt::format(
                R"((?m)(\b(how|what|which|who|whose|why|where)|^\s*(did|do you|does|has|is|are|was))\b{}|)"
                R"(\ban? (\w+ )?\w+|\b(the|this|that|my|your|his|her|our|their) \w+)",
                rest_of_sentence),
            any_case),
        letter(R"((?s)\b(write|generate|reply)\b([^:\n"]*(:\s|").*)?)", any_case),
        sentence(R"((?s)\b(fix|edit|change|update|convert|make|rename|order|sort|format)\b[^:\n"]*(:\s|").*)",
                 any_case),
        plan(R"(\b(create|make|build|set up|schedule)\b)", any_case),
        telling(R"(\b(e-?mail|text|message|tell|let) (my )?(?!(me|us|you)\b)\S+( know)?(?= (that|I)\b))",
                any_case);
    std::string orders = request.found_in(task) ? std::string(task) : without_questions(task);
    orders = answer_as_text.empty() ? telling.replace_all(orders, "send") : letter.replace_all(orders, "");
    if (answer_as_text.find_first_of(":\"\n") != answer_as_text.npos)
        orders = sentence.replace_all(orders, "");
    if (answer_as_text.contains('\n')) orders = plan.replace_all(orders, "");
    return contains_any_phrase(text_match_key(no_order.replace_all(orders, "")), split(action_verbs, "|"));
}

// But for what it only shows (a reply to Tom, a line of a log, the steps of a plan), and what it denies.
bool claims_success(std::string_view answer) {
    static const std::string denial = R"(\b([Aa]lready|[Cc]annot|[Nn]ot|[Nn]ever|[Nn]othing|\w+n't)\b)";
    static const RegularExpression shown(
        R"((?ms)```.*?(```|\z)|^\s*([>|]|[*-] |\d+[.)] |\W*Subject:)[^\n]*|"[^"\n]*")"
        R"(|\x{201C}[^\x{201D}]*\x{201D}|(^[^\n]*,|:)[ *_]*\n.*|)" +
        denial + "( (?!" + denial + R"()\w+){0,3})");
    const std::string own = without_questions(shown.replace_all(answer, ""));
    return contains_any_phrase(text_match_key(first_characters(own, 400)), split(done_claims, "|"));
}

// "Done! I've sent the reply." That is no text that was ordered. It may show one that was sent, and no other.
bool only_reports(std::string_view answer) {
    static const std::string i_have =
        R"(I(['\x{2019}]ve)?( have| gone| went| ahead| and| written| drafted| just| now| also| \w+ly)* )";
    static const RegularExpression sending(
        R"((?i)^\W*((all )?done\W+)?()" + i_have +
        R"(|(\w+ ){0,2}(reply|answer|response|e-?mail|message|letter|note|text|comment|post|review|invitation) )"
        R"((to [^,.!?\n]+ )?((has|been|is|was|just|now|\w+ly) )*)?(sent|replied|posted|published|submitted)\b)"),
        report(fmt::format(R"((?i)^\W*((all )?({})(\W*$|[.!])|{}(written|wrote)\b))", done_claims, i_have)),
        text(R"((?m):([\s*]|$)|,\s*$|\n.*\S.*\n.*\S)");
    return sending.found_in(answer) || (report.found_in(answer) && !text.found_in(answer));
}

bool claims_what_it_has_not_done(const Run& run, std::string_view answer) {
    if (run.ledger.effects > 0 || is_researcher(run.id) || !run.scratch_files.left().empty()) return false;
    static const RegularExpression place(R"(\b(is|are) (in \S*\.\w|saved))"), // of a letter, or of a mistake
        file(R"(\b[\w-]{2,}\.[a-z]\w{1,3}\b)");
    const bool tells_place = run.standing.undone().empty() && place.found_in(answer);
    const bool is_no_text =
        tells_place || file.found_in(answer) || (!run.has_used_own_tool && only_reports(answer));
    return (tells_place || claims_success(answer)) &&
           orders_a_deed(own_words_of(run.task), is_no_text ? "" : answer);
}

// What speaks against an answer, seen against what the run really did, and whether something has failed. A no
// is never argued with.
std::pair<std::vector<std::string>, bool> concerns(const Run& run, bool claims_a_deed) {
    constexpr std::uint64_t early = 14;
    const bool is_forbidden = std::ranges::any_of(run.standing.undone(), &Standing::Undone::was_forbidden);
    std::vector<std::string> found;
    bool has_failed = false;
    for (LeftBehind& left : left_behind(run, claims_a_deed)) {
        const bool is_failure = left.kind == LeftBehind::Kind::failure,
                   is_told_again = is_failure || left.kind == LeftBehind::Kind::half_done;
        if (left.for_model.empty() || (is_forbidden && !is_failure)) continue;
        if (run.completion_checks == 0 || is_told_again) found.push_back(std::move(left.for_model));
        has_failed |= is_failure;
    }
    if (is_forbidden) return {found, has_failed};
    if (has_failed && run.ledger.steps <= early) found.push_back(notes::gives_up_early);
    if (const auto& unseen = run.standing.unseen())
        found.push_back(fmt::format(notes::unseen_effect, *unseen));
    if (claims_a_deed) found.push_back(notes::nothing_changed);
    return {found, has_failed};
}

// None: it has meant no call, or has been asked.
const char* note_on_written_call(const Run& run, const std::string& answer) {
    if (run.asked_for_a_call || !run.watch.has_steps_left()) return nullptr;
    if (calls_at_the_end(answer, run.offered.names))
        return run.is_cut_off ? notes::cut_off_in_a_call : notes::written_call;
    return is_call_in_fence(answer, run.offered.names) ? notes::written_call : nullptr;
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

// Since nothing was called after the last check, the model has no more to add.
bool is_checked(const Run& run) {
    return run.checked_answer && run.checked_answer->tool_calls == run.ledger.tool_calls;
}

bool hold_completion_check(Run& run, const std::string& answer) {
    constexpr int most_checks = 2;
    if (is_checked(run) || run.completion_checks == most_checks || !run.watch.has_steps_left()) return false;
    const bool claims_a_deed = claims_what_it_has_not_done(run, answer);
    const auto [found, has_failed] = concerns(run, claims_a_deed);
    if (found.empty()) return false;
    trace("run: {} has to check its answer, against which {} things speak", run.id, found.size());
    // The next answer may take back what this one claims.
    const bool may_take_back =
        claims_a_deed || has_failed || (run.standing.unseen() && claims_success(answer));
    run.checked_answer = {may_take_back ? "" : answer, run.ledger.tool_calls};
    if (!claims_success(answer)) run.said_on_its_way = answer;
    ++run.completion_checks;
    run.standing.look_is_asked_for();
    run.think_next = true;
    run.tell_phase_summary();
    run.remark("Checking the result before finishing…");
    run.history.add_note(
        fmt::format(notes::completion_check, goal_and_later_words(run.ledger), join(found, "\n- ")));
    return true;
}

// What keeps an answer from being a success: sentences in a row, or nothing.
std::string shortfall_of(const Run& run, const std::vector<LeftBehind>& all_left) {
    std::string text = run.is_cut_off ? "The answer was cut off here." : "";
    for (const LeftBehind& left : all_left)
        if (left.kind != LeftBehind::Kind::remark)
            text.append(text.empty() ? "" : text.ends_with('.') ? " " : ". ").append(left.for_user);
    return text;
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
    std::ranges::move(run.services.runs.take_last_updates(run.id), std::back_inserter(run.ledger.user_words));
    run.write_checkpoint("incomplete");
    tell_end(run, Ending::unfinished, "Stopped before finishing", reason);
    const std::string done = ledger_progress_summary(run.ledger, 12);
    return {RunEnd::Kind::incomplete, fmt::format("I stopped before finishing - {}.{}{}{}", reason,
                                                  done.empty() ? "" : "\n\n", done, invitation)};
}

std::string named(const std::vector<JobSummary>& jobs) {
    std::vector<std::string> names;
    for (const JobSummary& job : jobs)
        names.push_back(fmt::format("{} ({})", job.name, as_code(job.command)));
    return join(names, ", ");
}

std::string stopped_answer(const Run& run, LaterSteps later_steps, const BackgroundJobs::Left& jobs) {
    std::vector<std::string> half_done;
    if (!run.half_done.empty()) half_done.push_back(as_code(run.half_done));
    if (!jobs.ended.empty()) half_done.push_back(named(jobs.ended));
    std::string answer = "⏹ Stopped at your request. ";
    if (!half_done.empty())
        answer += "This was under way, and a part of it may be done: " + join(half_done, ", ");
    else
        answer += fmt::format("I've halted the task - {}.", later_steps == LaterSteps::skipped
                                                                ? "later steps were not run"
                                                                : "nothing further was done");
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
    if (hold_completion_check(run, answer)) return std::nullopt;
    if (const auto updates = run.services.runs.take_last_updates(run.id); !updates.empty()) {
        run.watch.grant_a_step();
        run.tell({.kind = "thinking", .message = truncate_chars_note(answer, 1500)}); // or nobody reads it
        run.hear(updates, fmt::format(notes::update_after_answer, truncate_chars_note(answer, 1500),
                                      join(updates, "\n")));
        return std::nullopt;
    }
    // What the model had found out stands in the longer one.
    const bool only_confirms = is_checked(run) && run.checked_answer->text.size() >= answer.size();
    RunEnd end{RunEnd::Kind::done, only_confirms ? run.checked_answer->text : answer};
    const auto left = left_behind(run, claims_what_it_has_not_done(run, end.text));
    if (std::string shortfall = shortfall_of(run, left); !shortfall.empty())
        end.shortfall = std::move(shortfall);
    const Ending ending = ending_of(run, end, left);
    // Models also claim what was not allowed, and later runs read it. A helper's caller is told by itself.
    if (end.shortfall && !is_helper(run.id)) end.text = with_remark(std::move(end.text), *end.shortfall);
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
    const Json parts = reply ? list_member(*reply, "parts") : Json::array();
    std::vector<std::string> report;
    for (const Json& part : parts)
        if (const auto text = text_member(part, "text"); text && !is_blank(*text))
            report.emplace_back(trim(*text));
    if (report.empty()) return stopped_without_report(run, reason);
    tell_end(run, Ending::unfinished, "Stopped before finishing");
    return {RunEnd::Kind::incomplete, join(report, "\n\n").append(invitation)};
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
