/*
 * Collects what a run leaves unfinished, failed or lying about, as entries that each carry one
 * text for the model and one for the user. The kind decides their weight: the check before
 * finishing repeats failures and half-done things but not remarks, and only the first two count as
 * a shortfall of the answer. left_behind goes through the sources in turn, from calls and plan to
 * files, jobs and git, and the small functions above it word one entry each. Failed jobs are first
 * compared with later ones, so that a successful second try silences the first.
 */
#include "agent/run/left_behind.h"

#include "agent/run/prompt/notes.h"
#include "agent/safety/commands/command_line.h"
#include "agent/safety/commands/programs.h"
#include "base/outside_text.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

namespace zizo {

namespace {

using Kind = LeftBehind::Kind;

// As the record of the run tells it, with the reason.
std::string failure_of(const RunLedger& ledger, const UndoneCall& call) {
    // The same call may have failed more than once, and the newest entry has the reason that still
    // counts. If the log has no failed entry for it, the label alone has to do.
    const auto newest_first = ledger.log | std::views::reverse;
    const auto failed = std::ranges::find_if(newest_first, [&](const LogEntry& entry) {
        return !entry.ok && entry.what == label_in_log(call.label);
    });
    return failed == newest_first.end() ? on_one_line(call.label) : format_log_entry(*failed);
}

// A no is never argued with.
LeftBehind undone(const Run& run, const UndoneCall& call) {
    // With an empty text for the model the completion check passes over a forbidden call, while
    // the user's sentence still makes it a shortfall.
    return {.kind = Kind::failure,
            .for_model =
                call.was_forbidden ? "" : fmt::format(notes::last_call_failed, failure_of(run.ledger, call)),
            .for_user = sentence_about(call)};
}

// Beside other work it may be a script that the task has used.
LeftBehind in_scratch(const Run& run, const std::vector<std::string>& files) {
    const std::string names = join(files, ", ");
    // Without any effects these files are all that the run has produced, so they count as half
    // done and the user is told where they lie. Otherwise they are a remark for the model alone.
    const bool is_all = run.ledger.effects == 0;
    return {.kind = is_all ? Kind::half_done : Kind::remark,
            .for_model = fmt::format(notes::files_in_scratch, names),
            .for_user =
                is_all ? "This lies in a temporary folder, which keeps it for three days: " + names : ""};
}

// The exit code is read without a test, so this is only for a job that has ended with one.
LeftBehind failed_job(const JobSummary& job) {
    return {.kind = Kind::failure,
            .for_model =
                fmt::format(notes::job_failed_unread, job.job_id, on_one_line(job.command), *job.exit_code),
            .for_user = sentence_about({"$ " + job.command})};
}

// Whoever starts the next one counts on it.
LeftBehind job_that_goes_on(const JobSummary& job) {
    return {.kind = Kind::remark,
            .for_model = fmt::format(notes::job_goes_on, job.job_id, on_one_line(job.command)),
            .for_user = ""};
}

// Without numbers, and without what belongs to an option that the other one doesn't have.
std::vector<std::string> words_beside(const PlainCommand& command, const PlainCommand& other) {
    // Numbers go because a second try often changes just the port: "8000" vanishes and
    // "localhost:8001" becomes "localhost".
    static const RegularExpression number(R"((^|:)[\d.:]+$)"); // also "localhost:8001"
    std::vector<std::string> words, values;
    std::string_view option;
    for (const std::string& argument : command.arguments) {
        // This looks at the option remembered from the previous argument, so it has to come before
        // option is set anew. "--" and "--port=8000" announce no value in the next argument.
        const bool is_value = !option.empty() && !other.has_argument(option);
        const bool is_option = argument.starts_with('-');
        option = is_option && argument != "--" && !argument.contains('=') ? argument : std::string_view();
        if (const std::string word = number.replace_all(argument, ""); !is_option && !word.empty())
            (is_value ? values : words).push_back(word);
    }
    // If "app --port 8000" is compared with "app --port 8001 --host lan", both give "app", as
    // "lan" belongs to an option that only one has. Where nothing but such values is left they are
    // compared after all: "-m server" and "-c x" would otherwise both be empty and pass for the
    // same.
    return words.empty() ? values : words;
}

bool does_the_same(const PlainCommand& one, const PlainCommand& other) {
    // words_beside depends on which command is the other one, so it is asked both ways. The order
    // of the words counts.
    return one.program == other.program && one.folder == other.folder &&
           words_beside(one, other) == words_beside(other, one);
}

// A server whose port was taken runs on another one now.
bool was_tried_again(const JobSummary& failed, std::span<const JobSummary> later_jobs) {
    const ReadLine line(failed.command, failed.cwd);
    // One single later job has to repeat every command of the failed one, apart from those that
    // only look. A later job with an unread failure of its own is no successful try.
    return std::ranges::any_of(later_jobs, [&](const JobSummary& later) {
        const ReadLine later_line(later.command, later.cwd);
        return !later.has_failed_unread &&
               std::ranges::all_of(line.runs().commands, [&](const PlainCommand& command) {
                   return only_looks(command) ||
                          std::ranges::any_of(later_line.runs().commands, [&](const PlainCommand& now) {
                              return does_the_same(command, now);
                          });
               });
    });
}

LeftBehind in_git(const LeftInGit& left) {
    return {.kind = left.is_half_done ? Kind::half_done : Kind::remark,
            .for_model = fmt::format(notes::left_in_git, left.sentence),
            .for_user = left.sentence,
            .is_in_his_way = true};
}

LeftBehind open_steps(const RunLedger& ledger) {
    std::vector<std::string> steps;
    // plan_done is also the index of the first open step: with 2 of 5 done, the third to the fifth
    // are listed. The caller asks for this only when at least two are open.
    for (std::size_t i = ledger.plan_done; i < ledger.plan.size(); ++i)
        steps.push_back("\"" + truncate_ellipsis(ledger.plan[i], 80) + "\"");
    return {.kind = Kind::remark,
            .for_model =
                fmt::format(notes::plan_unfinished, steps.size(), join(steps, ", "), ledger.plan.size()),
            .for_user = ""};
}

} // namespace

std::vector<LeftBehind> left_behind(const Run& run, bool claims_a_deed) {
    const bool has_only_answered = run.ledger.effects == 0 && !claims_a_deed;
    std::vector<LeftBehind> all;
    for (const Standing::Undone& call : run.standing.undone()) {
        // In a run that changed nothing and claims nothing, a failed call can be the very answer,
        // unless it is in doubt. A researcher's failures are dropped too, but a forbidden call is
        // kept in either case.
        const bool is_answered = has_only_answered && call.may_be_the_answer && !call.is_in_doubt;
        if (call.was_forbidden || !(is_researcher(run.id) || is_answered)) all.push_back(undone(run, call));
    }
    if (!run.standing.still_changed().empty())
        all.push_back({.kind = Kind::remark, .for_model = run.standing.still_changed(), .for_user = ""});
    // The last step may be the answer itself.
    if (run.ledger.effects > 0 && run.ledger.plan.size() > run.ledger.plan_done + 1)
        all.push_back(open_steps(run.ledger));
    // A helper answers for its own calls, changes and plan. Files, jobs and git are left to the
    // main run, which shares its jobs.
    if (is_helper(run.id)) return all;
    if (const auto files = run.scratch_files.left(); !files.empty()) all.push_back(in_scratch(run, files));
    auto jobs = run.services.jobs();
    // This has to be done before the loop, which takes the jobs behind the current one as the
    // later ones and points into this vector. The last job has none behind it, and is not
    // mentioned for merely running on.
    std::erase_if(jobs, [&](const JobSummary& job) { return job.mandate != run.mandate->id; });
    for (const JobSummary& job : jobs)
        if (job.has_failed_unread && !was_tried_again(job, {&job + 1, &jobs.back() + 1}))
            all.push_back(failed_job(job));
        else if (job.running && !job.is_server && &job != &jobs.back())
            all.push_back(job_that_goes_on(job));
    // Whoever speaks of a stash in the task expects one, so only the sentences about stashes are
    // left out and the rest of git is still reported.
    const bool has_ordered_a_stash = lower_case(run.task).contains("stash");
    for (const LeftInGit& left : run.mandate->begun_in_git.left())
        if (!has_ordered_a_stash || !left.sentence.contains("stash")) all.push_back(in_git(left));
    return all;
}

} // namespace zizo
