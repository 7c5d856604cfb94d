#include "agent/state/checkpoint.h"

#include "agent/state/paths.h"
#include "base/json.h"
#include "base/log.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr std::size_t most_entries = 20, longest_notes = 2000;
constexpr auto kept_for = 24h;

// No reader takes it for an action that failed, nor for one that is sure to have worked.
LogEntry unfinished(std::uint64_t step, const std::string& what) {
    return {step, label_in_log(what), true,
            "was under way when the run was interrupted: look what came of it before doing it again"};
}

} // namespace

LedgerSnapshot snapshot_of(const RunLedger& ledger) {
    LedgerSnapshot snapshot{.plan = ledger.plan,
                            .done_when = ledger.done_when,
                            .plan_done = ledger.plan_done,
                            .notes = ledger.newest_notes(longest_notes),
                            .log = {},
                            .facts = {ledger.facts.begin(), ledger.facts.end()},
                            .steps = ledger.earlier_steps + ledger.steps,
                            .effects = ledger.effects,
                            .errors = ledger.errors,
                            .user_words = ledger.user_words,
                            .refused = ledger.refused,
                            .undone = {},
                            .earlier_task = ledger.earlier_task,
                            .all_undone = ledger.undone};
    const std::size_t finished = std::min(ledger.log.size(), most_entries - ledger.under_way.has_value());
    snapshot.log.assign(ledger.log.end() - std::ptrdiff_t(finished), ledger.log.end());
    if (ledger.under_way) snapshot.log.push_back(unfinished(ledger.steps, *ledger.under_way));
    return snapshot;
}

RunLedger LedgerSnapshot::resumed() const {
    RunLedger ledger;
    ledger.plan = plan;
    ledger.plan_done = std::min<std::uint64_t>(plan_done, plan.size());
    ledger.done_when = done_when;
    ledger.notes = notes;
    ledger.user_words = user_words;
    ledger.refused = refused;
    ledger.earlier_task = earlier_task;
    ledger.log.assign(log.begin(), log.end());
    ledger.facts.assign(facts.begin(), facts.end());
    ledger.earlier_steps = steps;
    ledger.effects = effects;
    ledger.undone = all_undone;
    if (undone) ledger.undone.push_back(*undone);
    return ledger;
}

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
                                   .ledger = snapshot_of(ledger),
                                   .mandate = mandate.id,
                                   .answers = mandate.answers(),
                                   .user = std::string(user),
                                   .origins = mandate.origins.known()};
    const auto written = replace_file(sanitize_run_id(run_id), write_record(checkpoint),
                                      Access::only_the_owner, SafeFrom::crashes);
    if (written) return;
    std::call_once(failure_logged_, [&] {
        log("agent", "runs cannot be continued later, " + folder_.string() + ": " + written.error().sentence);
    });
}

std::optional<RunCheckpoint> Checkpoints::read_run_ledger(std::string_view run_id) const {
    const auto text = read_file(sanitize_run_id(run_id));
    if (!text) return std::nullopt;
    auto checkpoint = read_json<RunCheckpoint>(*text);
    return checkpoint ? std::optional(std::move(*checkpoint)) : std::nullopt;
}

void Checkpoints::delete_run_ledger(std::string_view run_id) const {
    std::error_code was_not_there;
    fs::remove(sanitize_run_id(run_id), was_not_there);
}

void Checkpoints::remove_old() const { remove_old_files(folder_, kept_for, clock_); }

} // namespace zizo
