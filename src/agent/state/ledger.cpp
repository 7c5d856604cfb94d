#include "agent/state/ledger.h"

#include "base/outside_text.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace zizo {

namespace {

constexpr std::size_t most_entries = 40, most_facts = 12;

std::string log_lines(const RunLedger& ledger, std::size_t most_listed) {
    const std::size_t skipped = ledger.log.size() - std::min(ledger.log.size(), most_listed);
    const std::uint64_t not_listed = skipped + ledger.dropped_entries;
    std::string lines = not_listed == 0
                            ? "Steps taken:"
                            : fmt::format("Steps taken ({} earlier steps not listed):", not_listed);
    for (std::size_t i = skipped; i < ledger.log.size(); ++i)
        lines += "\n" + format_log_entry(ledger.log[i]);
    return lines;
}

} // namespace

std::string label_in_log(std::string_view label) { return truncate_ellipsis(label, 90); }

std::string format_log_entry(const LogEntry& entry) {
    return on_one_line(fmt::format("{}. {}{}{}", entry.n, entry.what, entry.ok ? "" : " - FAILED",
                                   entry.note ? " (" + *entry.note + ")" : ""));
}

RunLedger RunLedger::kept() const {
    constexpr std::size_t most_kept = 20, longest_notes = 2000;
    RunLedger kept = *this;
    kept.notes = newest_notes(longest_notes);
    kept.steps += earlier_steps;
    // No reader takes it for an action that failed, nor for one that is sure to have worked.
    if (under_way)
        kept.log.push_back(
            {steps, label_in_log(*under_way), true,
             "was under way when the run was interrupted: look what came of it before doing it again"});
    for (; kept.log.size() > most_kept; ++kept.dropped_entries)
        kept.log.erase(kept.log.begin());
    return kept;
}

RunLedger RunLedger::resumed() const {
    RunLedger ledger = *this;
    ledger.plan_done = std::min<std::uint64_t>(plan_done, plan.size());
    ledger.earlier_steps = std::exchange(ledger.steps, 0);
    ledger.errors = 0;
    if (only_undone) ledger.undone.push_back(*std::exchange(ledger.only_undone, std::nullopt));
    return ledger;
}

void RunLedger::push_recent_action(std::string_view what, bool ok, std::optional<std::string> note) {
    log.push_back({steps, label_in_log(what), ok, std::move(note)});
    for (; log.size() > most_entries; ++dropped_entries)
        log.erase(log.begin());
}

void RunLedger::push_fact(std::string fact) {
    facts.push_back(std::move(fact));
    while (facts.size() > most_facts)
        facts.erase(facts.begin());
}

void RunLedger::add_note(const std::string& note) {
    constexpr std::size_t most = 3000;
    if (notes.contains(note)) return;
    if (!notes.empty()) notes += '\n';
    notes += note;
    notes = last_characters(notes, most);
}

void RunLedger::note_refusal(std::string what) {
    if (std::ranges::find(refused, what) == refused.end()) refused.push_back(std::move(what));
}

std::string RunLedger::newest_notes(std::size_t most) const {
    const std::string_view newest = last_characters(notes, most);
    return newest.size() < notes.size() ? fmt::format("…{}", newest) : notes;
}

std::vector<std::string> format_plan_checklist(const RunLedger& ledger) {
    std::vector<std::string> lines;
    for (std::size_t i = 0; i < ledger.plan.size(); ++i)
        lines.push_back(
            fmt::format("{} {}. {}", plan_mark(ledger, i), i + 1, truncate_ellipsis(ledger.plan[i], 140)));
    return lines;
}

std::string_view plan_mark(const RunLedger& ledger, std::size_t step) {
    return step < ledger.plan_done ? "✓" : step == ledger.plan_done ? "→" : "·";
}

std::string ledger_progress_summary(const RunLedger& ledger, std::size_t most_listed) {
    std::vector<std::string> blocks;
    if (ledger.earlier_steps > 0)
        blocks.push_back(fmt::format("Resumed after {} earlier steps (this run's step count starts again).",
                                     ledger.earlier_steps));
    if (!ledger.user_words.empty())
        blocks.push_back("The user added, and it holds for all that is left (the last word counts):\n- " +
                         join(ledger.user_words, "\n- "));
    if (!ledger.refused.empty())
        blocks.push_back("Not allowed, which holds until the user allows it himself:\n- " +
                         join(ledger.refused, "\n- "));
    if (!ledger.plan.empty()) blocks.push_back("Plan:\n" + join(format_plan_checklist(ledger), "\n"));
    if (!ledger.done_when.empty()) blocks.push_back("Done when: " + ledger.done_when);
    if (!ledger.notes.empty()) blocks.push_back("Notes: " + ledger.newest_notes(1200));
    if (!ledger.log.empty() && most_listed > 0) blocks.push_back(log_lines(ledger, most_listed));
    if (!ledger.facts.empty()) {
        std::string data = "Data collected:";
        for (const std::string& fact : ledger.facts)
            data += "\n- " + on_one_line(fact);
        blocks.push_back(std::move(data));
    }
    return join(blocks, "\n\n");
}

std::string record_with_earlier_task(const RunLedger& ledger) {
    constexpr std::size_t most_listed = 30;
    const std::string own = ledger_progress_summary(ledger, most_listed);
    return ledger.earlier_task.empty() ? own : ledger.earlier_task + "\n\n" + own;
}

} // namespace zizo
