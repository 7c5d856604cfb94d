#pragma once

#include "agent/mandate.h"
#include "agent/state/ledger.h"
#include "base/clock.h"
#include "base/files.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// A run's ledger as it lies on disk.
struct LedgerSnapshot {
    std::vector<std::string> plan;
    std::string done_when;
    std::uint64_t plan_done = 0;
    std::string notes;
    std::vector<LogEntry> log; // the newest 20; a call that had not finished is the last one, and says so
    std::vector<std::string> facts;
    std::uint64_t steps = 0; // with those of the runs that this one resumed
    std::uint64_t effects = 0, errors = 0;
    std::vector<std::string> user_words, refused;
    std::optional<UndoneCall> undone; // of earlier versions, which knew but one
    std::string earlier_task;
    std::vector<UndoneCall> all_undone;

    static constexpr auto fields() {
        return record(field("plan", &LedgerSnapshot::plan), field("done_when", &LedgerSnapshot::done_when),
                      field("plan_done", &LedgerSnapshot::plan_done), field("notes", &LedgerSnapshot::notes),
                      field("log", &LedgerSnapshot::log), field("facts", &LedgerSnapshot::facts),
                      field("steps", &LedgerSnapshot::steps), field("effects", &LedgerSnapshot::effects),
                      field("errors", &LedgerSnapshot::errors),
                      field("user_words", &LedgerSnapshot::user_words).or_default(),
                      field("undone", &LedgerSnapshot::undone).left_out(),
                      field("refused", &LedgerSnapshot::refused).or_default(),
                      field("earlier_task", &LedgerSnapshot::earlier_task).or_default(),
                      field("all_undone", &LedgerSnapshot::all_undone).or_default());
    }

    RunLedger resumed() const; // for the run that goes on from here; it counts its own steps anew
};
LedgerSnapshot snapshot_of(const RunLedger& ledger);

struct RunCheckpoint {
    std::uint32_t version = 1;
    std::string source; // the run's id
    std::string task;
    std::string status; // "running", "cancelled" or "incomplete"
    std::uint64_t updated_at_ms = 0;
    LedgerSnapshot ledger;
    std::string mandate; // its id
    std::vector<UserAnswer> answers;
    std::string user; // whose run it is; empty: it is not known
    KnownOrigins origins;

    static constexpr auto fields() {
        return record(field("version", &RunCheckpoint::version), field("source", &RunCheckpoint::source),
                      field("task", &RunCheckpoint::task), field("status", &RunCheckpoint::status),
                      field("updated_at_ms", &RunCheckpoint::updated_at_ms),
                      field("ledger", &RunCheckpoint::ledger),
                      field("mandate", &RunCheckpoint::mandate).or_default(),
                      field("answers", &RunCheckpoint::answers).or_default(),
                      field("user", &RunCheckpoint::user).or_default(),
                      field("origins", &RunCheckpoint::origins).or_default());
    }
};

// What is left of a run that was stopped, or that the end of the program cut off: one file for each run id.
// From any thread.
class Checkpoints {
public:
    explicit Checkpoints(fs::path folder, Clock& clock = system_clock());

    // Before each call and after it, so it does not wait for the disk. A run goes on without its
    // checkpoint when the disk is full; the first failure is logged.
    void write_run_ledger(std::string_view run_id, std::string_view user, std::string_view task,
                          std::string_view status, const RunLedger& ledger, const Mandate& mandate);
    // None when there is none that can be read. Of any age.
    std::optional<RunCheckpoint> read_run_ledger(std::string_view run_id) const;
    void delete_run_ledger(std::string_view run_id) const;
    void remove_old() const; // those that nobody came back to for a day

private:
    fs::path sanitize_run_id(std::string_view run_id) const;

    const fs::path folder_;
    Clock& clock_;
    std::once_flag failure_logged_;
};

} // namespace zizo
