/*
 * Undoes one change in a text that was edited since. git first merges the step from `left` back to
 * `old` into `present`, and a clean merge counts unless it revives lines that somebody has
 * deleted. When git finds a conflict or gives no whole result, without_its_lines() looks for the
 * change's own block and puts the old lines in its place.
 */
#include "agent/state/text_without.h"

#include "base/files.h"
#include "base/process.h"
#include "base/text.h"

#include <algorithm>
#include <map>

namespace zizo {

namespace {

using Lines = std::vector<std::string_view>;

std::map<std::string_view, int> count_lines(const Lines& lines) {
    std::map<std::string_view, int> counts;
    for (const std::string_view line : lines)
        ++counts[line];
    return counts;
}

// A change that only moves lines has them at two places, and git takes the one that somebody has deleted for
// done, and puts the other back.
bool brings_back_deleted(std::string_view merged, std::string_view left, std::string_view present) {
    const auto in_merged = count_lines(split(merged, "\n")), in_left = count_lines(split(left, "\n")),
               in_present = count_lines(split(present, "\n"));
    const auto count = [](const auto& counts, std::string_view line) {
        const auto found = counts.find(line);
        return found == counts.end() ? 0 : found->second;
    };
    // Counts and not mere presence, as a line such as "}" may occur many times. If `left` has a
    // moved line once, `present` no longer and `merged` once again, 1 > 0 holds twice and the
    // merge is refused.
    return std::ranges::any_of(in_merged, [&](const auto& line) {
        const int now = count(in_present, line.first);
        return !line.first.empty() && count(in_left, line.first) > now && line.second > now;
    });
}

// Two that have both written at the end of a list are in each other's way only for git: what the change has
// put there still stands as it was.
std::optional<std::string> without_its_lines(std::string_view old, std::string_view left,
                                             std::string_view present) {
    const Lines before = split(old, "\n"), after = split(left, "\n");
    const auto [old_begin, begin] = std::ranges::mismatch(before, after);
    // What is alike at the start must not count again at the end: from {a, a} to {a, a, a} `same`
    // is 2 and `most` is 0, so the block is the third line alone.
    const std::size_t same = std::size_t(begin - after.begin()),
                      most = std::min(before.size(), after.size()) - same;
    std::size_t same_at_end = 0;
    while (same_at_end < most &&
           before[before.size() - 1 - same_at_end] == after[after.size() - 1 - same_at_end])
        ++same_at_end;
    const auto text_of = [&](const Lines& lines) {
        std::string text;
        for (std::size_t i = same; i < lines.size() - same_at_end; ++i)
            text.append(lines[i]) += '\n';
        return text;
    };
    const std::string added = text_of(after), removed = text_of(before);
    const std::size_t place = present.find(added);
    const bool is_line = place == 0 || (place != present.npos && present[place - 1] == '\n');
    // The block has to begin a line and occur just once, or it isn't sure which text is the
    // change's. A change that only removed lines leaves no block to find. With "b" added after
    // "a", "a\nb\nc\n" becomes "a\nc\n".
    if (is_blank(added) || !is_line || present.find(added, place + 1) != present.npos) return std::nullopt;
    return std::string(present).replace(place, added.size(), removed);
}

} // namespace

std::optional<std::string> text_without_change(const std::filesystem::path& old,
                                               const std::filesystem::path& left,
                                               const std::filesystem::path& present) {
    const auto text = read_file(present), text_left = read_file(left), text_before = read_file(old);
    if (!text || !text_left || !text_before) return std::nullopt;
    // `left` is the base and `old` the other side, which turns the change round. With -p the
    // result is printed and `present` stays as it is; conflicts give an exit code other than 0.
    const auto merge = run_process({.arguments = {"git", "merge-file", "-p", "-q", present, left, old}},
                                   {.limit = 5s, .keep_head = 8 << 20});
    if (merge && merge->succeeded() && !merge->output.truncated()) {
        std::string merged = merge->output.text();
        if (!brings_back_deleted(merged, *text_left, *text)) return merged;
        return std::nullopt;
    }
    return without_its_lines(*text_before, *text_left, *text);
}

} // namespace zizo
