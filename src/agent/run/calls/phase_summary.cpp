/*
 * Tallies calls by their kind and the lines they changed, until take_summary makes one sentence of
 * them and empties the counters. Two edits of one file and one command, with 10 lines added and 2
 * removed, give "Edited 1 file, ran 1 command +10 -2".
 */
#include "agent/run/calls/phase_summary.h"

#include "base/text.h"

#include <fmt/format.h>

#include <utility>

namespace zizo {

void PhaseCounters::count(const ToolCall& call) {
    const CountedAs kind = call.tool->counted_as;
    // The insertion fails for a subject that was edited before in this phase, which keeps the
    // count at files. Other kinds count each call.
    if (kind != CountedAs::editing || edited_.insert(call.subject()).second) ++counts_[kind];
}

void PhaseCounters::add(const ToolOutcome::ChangedLines& lines) {
    if (!lines_) lines_ = ToolOutcome::ChangedLines{};
    lines_->added += lines.added;
    lines_->removed += lines.removed;
}

std::optional<std::string> PhaseCounters::take_summary() {
    PhaseCounters phase = std::exchange(*this, {});
    std::string summary;
    const auto tell = [&](std::string_view text, std::uint64_t count, std::string_view plural = "s") {
        if (count == 0) return;
        if (!summary.empty()) summary += ", ";
        summary += fmt::format(fmt::runtime(text), count, count == 1 ? "" : plural);
    };
    tell("edited {} file{}", phase.counts_[CountedAs::editing]);
    tell("explored {} file{}", phase.counts_[CountedAs::exploring]);
    tell("{} search{}", phase.counts_[CountedAs::searching], "es");
    tell("ran {} command{}", phase.counts_[CountedAs::commands]);
    tell("{} other action{}", phase.counts_[CountedAs::other]);
    // Changed lines alone make no summary, and they are gone by now, since the counters were
    // emptied above.
    if (summary.empty()) return std::nullopt;

    summary.replace(0, 1, upper_case(summary.substr(0, 1)));
    if (phase.lines_) summary += fmt::format(" +{} -{}", phase.lines_->added, phase.lines_->removed);
    return summary;
}

} // namespace zizo
