/*
 * Sets the equal lines at the beginning and the end of two texts aside and runs a
 * longest-common-subsequence table over what lies between. The answer is the shared beginning, the
 * compared middle and the shared end, in that order. Its lines are views, so both texts must
 * outlive it.
 */
#include "base/line_changes.h"

#include "base/text.h"

#include <algorithm>
#include <span>
#include <unordered_map>

namespace zizo {

namespace {

using Lines = std::vector<std::string_view>;

// Equal lines get equal numbers.
class NumberedLines {
public:
    std::vector<std::uint32_t> of(std::span<const std::string_view> lines) {
        std::vector<std::uint32_t> numbers;
        // The size is taken before the insertion, so a new line gets the next number and a known
        // one keeps its own: a, b, a become 0, 1, 0.
        for (const std::string_view line : lines)
            numbers.push_back(numbers_.try_emplace(line, numbers_.size()).first->second);
        return numbers;
    }

private:
    std::unordered_map<std::string_view, std::uint32_t> numbers_;
};

// Follows the longest common subsequence of the two.
void compare(std::span<const std::string_view> before, std::span<const std::string_view> after,
             std::vector<ComparedLine>& compared) {
    using enum ComparedLine::Kind;
    NumberedLines numbered;
    // One object numbers both sides, or numbers could not be compared across them.
    const auto left = numbered.of(before), right = numbered.of(after);
    // For what is left of both from a line of each on, the best next step.
    std::vector<ComparedLine::Kind> steps(left.size() * right.size());
    // Two rows of lengths are enough, as only the steps are needed later. The extra last column
    // stays 0: nothing is left there.
    std::vector<std::uint32_t> below(right.size() + 1), row(right.size() + 1);
    for (std::size_t i = left.size(); i-- > 0; std::swap(below, row))
        for (std::size_t j = right.size(); j-- > 0;) {
            const bool is_kept = left[i] == right[j];
            row[j] = is_kept ? below[j + 1] + 1 : std::max(below[j], row[j + 1]);
            // A tie goes to removed, so a replaced line shows its removal before its addition.
            steps[i * right.size() + j] = is_kept ? kept : below[j] >= row[j + 1] ? removed : added;
        }
    for (std::size_t i = 0, j = 0; i < left.size() || j < right.size();) {
        const auto step = i == left.size()    ? added
                          : j == right.size() ? removed
                                              : steps[i * right.size() + j];
        compared.push_back({step, step == added ? after[j] : before[i]});
        if (step != added) ++i;
        if (step != removed) ++j;
    }
}

} // namespace

std::optional<std::vector<ComparedLine>> compare_lines(std::string_view before, std::string_view after) {
    constexpr std::size_t most_pairs = 4'000'000;
    const Lines old_lines = split_lines(before), new_lines = split_lines(after);
    const std::size_t shorter = std::min(old_lines.size(), new_lines.size());
    const std::size_t same_begin = std::ranges::mismatch(old_lines, new_lines).in1 - old_lines.begin();
    std::size_t same_end = 0;
    // The bound keeps a line from counting at both ends: for "a" against "a", "a" the beginning
    // takes the only old line and the end gets none.
    while (same_end < shorter - same_begin &&
           old_lines.end()[-1 - same_end] == new_lines.end()[-1 - same_end])
        ++same_end;
    const auto differing = [&](const Lines& lines) {
        return std::span(lines).subspan(same_begin, lines.size() - same_begin - same_end);
    };
    const auto removed = differing(old_lines), added = differing(new_lines);
    // Dividing avoids a product that could overflow. With 2000 lines added, 2000 removed still
    // pass and 2001 do not.
    if (!added.empty() && removed.size() > most_pairs / added.size()) return std::nullopt;

    std::vector<ComparedLine> compared;
    const auto keep = [&](std::span<const std::string_view> lines) {
        for (const std::string_view line : lines)
            compared.push_back({ComparedLine::Kind::kept, line});
    };
    keep(std::span(old_lines).first(same_begin));
    compare(removed, added, compared);
    keep(std::span(old_lines).last(same_end));
    return compared;
}

} // namespace zizo
