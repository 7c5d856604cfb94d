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

struct RunCheckpoint {
    std::uint32_t version = 1;
    std::string source; // the run's id
    std::string task;
    std::string status; // "running", "cancelled" or "incomplete"
    std::uint64_t updated_at_ms = 0;
    RunLedger ledger;
    std::string mandate; // its id
    std::vector<UserAnswer> answers;
    std::string user; // whose run it is; empty: it is not known
    KnownOrigins origins;

    static constexpr auto fields() {
        return record(
            FOR_EACH(FIELD_OF_ITS_NAME, RunCheckpoint, version, source, task, status, updated_at_ms, ledger),
            FOR_EACH(FIELD_OR_DEFAULT, RunCheckpoint, mandate, answers, user, origins));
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
