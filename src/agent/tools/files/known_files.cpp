/*
 * Remembers, per task and file, which lines of which content were seen, so that a caller can ask
 * whether a task knows a file whole as it is now. A different content makes the earlier lines
 * worthless, except after a change by a task that knew everything. One lock guards the map.
 */
#include "agent/tools/files/known_files.h"

#include "agent/state/paths.h"

#include <algorithm>

namespace zizo {

namespace {

std::string key(const std::string& task, const fs::path& file) {
    return task + '\0' + real_path(file).string();
}

std::size_t hash(std::string_view content) { return std::hash<std::string_view>()(content); }

} // namespace

// Sorted pieces are joined until a gap: of 100 lines, 0-50 and 40-100 reach 100, but 0-50 and
// 60-100 stop at 50. With no lines to reach, it is true at once.
bool KnownFiles::Known::is_all() const {
    auto pieces = seen;
    std::ranges::sort(pieces);
    std::uint64_t reached = 0;
    for (const auto& [begin, end] : pieces)
        if (begin <= reached) reached = std::max(reached, end);
    return reached >= all_lines;
}

void KnownFiles::saw(const std::string& task, const fs::path& file, std::string_view content, Lines lines) {
    constexpr std::size_t most = 10'000; // the program runs for weeks
    const std::lock_guard held(lock_);
    if (known_.size() >= most) known_.clear();
    Known& known = known_[key(task, file)];
    if (known.text != hash(content)) known = {.text = hash(content), .all_lines = lines.all};
    known.seen.emplace_back(lines.begin, lines.end);
}

void KnownFiles::changed(const std::string& task, const fs::path& file, std::string_view before,
                         std::string_view after) {
    const std::lock_guard held(lock_);
    const auto known = known_.find(key(task, file));
    // The new entry has zero lines to see, so is_all holds for it. Who knew just a part keeps the
    // old hash, which no longer matches.
    if (known != known_.end() && known->second.text == hash(before) && known->second.is_all())
        known->second = {.text = hash(after)};
}

bool KnownFiles::knows_all(const std::string& task, const fs::path& file, std::string_view content) {
    const std::lock_guard held(lock_);
    const auto known = known_.find(key(task, file));
    return known != known_.end() && known->second.text == hash(content) && known->second.is_all();
}

} // namespace zizo
