/*
 * Keeps what is needed to continue a run in one JSON file for each run id, so writing, reading and
 * deleting meet only through the path made from that id. Every write carries the whole record,
 * with the ledger, the mandate's answers and origins, and the time, so the last one alone is
 * enough. The clock that stamps it is also used to find old files.
 */
#include "agent/state/checkpoint.h"

#include "agent/state/paths.h"
#include "base/json.h"
#include "base/log.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr auto kept_for = 24h;

} // namespace

Checkpoints::Checkpoints(fs::path folder, Clock& clock) : folder_(std::move(folder)), clock_(clock) {}

fs::path Checkpoints::sanitize_run_id(std::string_view run_id) const {
    return folder_ / (file_name_of_run(run_id) + ".json");
}

void Checkpoints::write_run_ledger(std::string_view run_id, std::string_view user, std::string_view task,
                                   std::string_view status, const RunLedger& ledger, const Mandate& mandate) {
    const RunCheckpoint checkpoint{.source = std::string(run_id),
                                   .task = std::string(task),
                                   .status = std::string(status),
                                   .updated_at_ms = std::uint64_t(clock_.unix_milliseconds()),
                                   .ledger = ledger.kept(),
                                   .mandate = mandate.id,
                                   .answers = mandate.answers(),
                                   .user = std::string(user),
                                   .origins = mandate.origins.known()};
    const auto written = replace_file(sanitize_run_id(run_id), write_record(checkpoint),
                                      Access::only_the_owner, SafeFrom::crashes);
    if (written) return;
    // Once in this object's life, whichever thread fails first: with a write around each call, a
    // full disk would otherwise fill the log.
    std::call_once(failure_logged_, [&] {
        log("agent", "runs cannot be continued later, " + folder_.string() + ": " + written.error().sentence);
    });
}

std::optional<RunCheckpoint> Checkpoints::read_run_ledger(std::string_view run_id) const {
    const auto text = read_file(sanitize_run_id(run_id));
    if (!text) return std::nullopt;
    // A text that cannot be parsed gives the same answer as a missing file.
    auto checkpoint = read_json<RunCheckpoint>(*text);
    return checkpoint ? std::optional(std::move(*checkpoint)) : std::nullopt;
}

void Checkpoints::delete_run_ledger(std::string_view run_id) const {
    std::error_code was_not_there;
    // The error is dropped whatever it is, so deleting twice does no harm, and the caller does not
    // learn of a file that stayed.
    fs::remove(sanitize_run_id(run_id), was_not_there);
}

void Checkpoints::remove_old() const { remove_old_files(folder_, kept_for, clock_); }

} // namespace zizo
