/*
 * Compares the two texts once and counts the added and the removed lines from that result; a
 * comparison that gives none is passed on as nothing, not as zero.
 */
#include "agent/tools/files/changed_lines.h"

#include "base/line_changes.h"

#include <algorithm>

namespace zizo {

std::optional<ToolOutcome::ChangedLines> line_change_counts(std::string_view before, std::string_view after) {
    const auto lines = compare_lines(before, after);
    if (!lines) return std::nullopt;
    const auto count = [&](ComparedLine::Kind kind) {
        return std::uint64_t(std::ranges::count(*lines, kind, &ComparedLine::kind));
    };
    return ToolOutcome::ChangedLines{count(ComparedLine::Kind::added), count(ComparedLine::Kind::removed)};
}

} // namespace zizo
