#pragma once

#include "base/record.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// One line of what a run did.
struct LogEntry {
    std::uint64_t n = 0; // the step that did it
    std::string what;
    bool ok = true;
    std::optional<std::string> note{};

    FIELDS(LogEntry, n, what, ok, note)
    bool operator==(const LogEntry&) const = default;
};
std::string label_in_log(std::string_view label);    // it may be shorter there
std::string format_log_entry(const LogEntry& entry); // "3. Editing a.txt - FAILED (old_text was not found)"

// A call that did not do its work.
struct UndoneCall {
    std::string label; // as the feed names it, and a question by its words
    bool was_forbidden = false;
    bool may_be_the_answer = false; // it names nothing that it would have changed

    static constexpr auto fields() {
        return record(FOR_EACH(FIELD_OF_ITS_NAME, UndoneCall, label, was_forbidden),
                      field("may_be_the_answer", &UndoneCall::may_be_the_answer).or_default());
    }
};

// What a run knows of its own progress. It outlives the conversation, of which early turns are dropped, and
// in the run's checkpoint (agent/state/checkpoint.h) the program itself.
struct RunLedger {
    std::vector<std::string> plan;
    std::uint64_t plan_done = 0; // steps of the plan, never more than it has
    std::string done_when, notes;
    std::vector<std::string> user_words; // what the user has added while it worked, whole and in order
    std::size_t words_before_plan = 0;   // of those, when the plan and its goal were written last
    std::vector<std::string> refused;    // what he or a rule of his has not allowed
    std::string earlier_task;            // the record of the one before it in the same conversation

    std::vector<LogEntry> log; // the newest 40
    std::uint64_t dropped_entries = 0;
    std::vector<std::string> facts; // the newest 12: data that the run collected

    std::uint64_t steps = 0, tool_calls = 0, effects = 0, errors = 0;
    std::uint64_t earlier_steps = 0;       // of the runs that this one resumes
    std::vector<UndoneCall> undone;        // as Standing knows them (agent/run/calls/standing.h)
    std::optional<UndoneCall> only_undone; // on the disk, of earlier versions, which knew but one

    // The call that is being carried out. In a checkpoint it has to be told from those that have finished:
    // nobody knows what came of it when the program ended in its middle.
    std::optional<std::string> under_way;

    static constexpr auto fields() {
        return record(FOR_EACH(FIELD_OF_ITS_NAME, RunLedger, plan, done_when, plan_done, notes, log, facts,
                               steps, effects, errors),
                      field("user_words", &RunLedger::user_words).or_default(),
                      field("undone", &RunLedger::only_undone).left_out(),
                      FOR_EACH(FIELD_OR_DEFAULT, RunLedger, refused, earlier_task),
                      field("all_undone", &RunLedger::undone).or_default(),
                      field("dropped_entries", &RunLedger::dropped_entries).or_default());
    }
    // As it lies on the disk: with the newest 20 of the log, of which a call that had not finished is the
    // last one, and says so, and with the steps of the runs that this one resumed.
    RunLedger kept() const;
    RunLedger resumed() const; // from there, for the run that goes on; it counts its own steps anew

    void push_recent_action(std::string_view what, bool ok, std::optional<std::string> note = {});
    void push_fact(std::string fact);
    void add_note(const std::string& note);
    void note_refusal(std::string what);
    std::string newest_notes(std::size_t most) const; // in characters
};

std::string_view plan_mark(const RunLedger& ledger, std::size_t step);   // done "✓", current "→" or later "·"
std::vector<std::string> format_plan_checklist(const RunLedger& ledger); // "✓ 1. Read the file"
// All of it as a text for the model, with the newest `most_listed` entries of the log.
std::string ledger_progress_summary(const RunLedger& ledger, std::size_t most_listed);
std::string record_with_earlier_task(const RunLedger& ledger); // for whoever goes on from here

} // namespace zizo
