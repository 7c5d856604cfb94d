#include "agent/tools/files/changed_lines.h"

#include "base/text.h"

#include <algorithm>
#include <span>
#include <unordered_map>
#include <vector>

namespace zizo {

namespace {

// Equal lines get equal numbers.
class NumberedLines {
public:
    std::vector<std::uint32_t> of(std::string_view text) {
        std::vector<std::uint32_t> numbers;
        for (const std::string_view line : split_lines(text))
            numbers.push_back(numbers_.try_emplace(line, numbers_.size()).first->second);
        return numbers;
    }

private:
    std::unordered_map<std::string_view, std::uint32_t> numbers_;
};

std::size_t longest_common_subsequence(std::span<const std::uint32_t> left,
                                       std::span<const std::uint32_t> right) {
    std::vector<std::uint32_t> above(right.size() + 1), row(right.size() + 1);
    for (const std::uint32_t line : left) {
        for (std::size_t at = 0; at < right.size(); ++at)
            row[at + 1] = line == right[at] ? above[at] + 1 : std::max(above[at + 1], row[at]);
        std::swap(above, row);
    }
    return above.back();
}

} // namespace

std::optional<ToolOutcome::ChangedLines> line_change_counts(std::string_view before, std::string_view after) {
    constexpr std::size_t most_pairs = 4'000'000;
    const auto count_lines = [](std::string_view text) {
        return std::ranges::count(text, '\n') + std::size_t(!text.empty() && !text.ends_with('\n'));
    };
    const std::size_t old_count = count_lines(before), new_count = count_lines(after);
    if (old_count == 0 || new_count == 0) return ToolOutcome::ChangedLines{new_count, old_count};
    if (old_count > most_pairs / new_count) return std::nullopt;
    NumberedLines numbered;
    const auto old_lines = numbered.of(before), new_lines = numbered.of(after);
    const std::size_t kept = longest_common_subsequence(old_lines, new_lines);
    return ToolOutcome::ChangedLines{new_lines.size() - kept, old_lines.size() - kept};
}

} // namespace zizo
