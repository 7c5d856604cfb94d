#include "agent/state/known_files.h"

#include "agent/state/paths.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr std::size_t most = 10'000; // the program runs for weeks

std::string key(const std::string& task, const fs::path& path) {
    return task + '\0' + real_path(path).string();
}

} // namespace

std::size_t hash_of_text(std::string_view bytes) { return std::hash<std::string_view>()(bytes); }

bool KnownFiles::Known::is_all() const {
    auto pieces = shown;
    std::ranges::sort(pieces);
    std::uint64_t reached = 0;
    for (const auto& [begin, end] : pieces)
        if (begin <= reached) reached = std::max(reached, end);
    return reached >= all_lines;
}

void KnownFiles::saw(const std::string& task, const SeenText& seen) {
    const std::lock_guard held(lock_);
    if (seen_.size() >= most) seen_.clear();
    const std::string place = key(task, seen.file);
    if (seen.text_before) {
        const auto known = seen_.find(place);
        if (known != seen_.end() && known->second.text == *seen.text_before && known->second.is_all())
            known->second = {.text = seen.text};
        return;
    }
    Known& known = seen_[place];
    if (known.text != seen.text) known = {.text = seen.text, .all_lines = seen.all_lines};
    known.shown.emplace_back(seen.first_line, seen.end);
}

void KnownFiles::made(const std::string& task, const fs::path& path) {
    const std::lock_guard held(lock_);
    if (made_.size() >= most) made_.clear();
    made_.insert(key(task, path));
}

bool KnownFiles::knows_all(const std::string& task, const fs::path& file, std::string_view content) const {
    const std::lock_guard held(lock_);
    const auto known = seen_.find(key(task, file));
    return known != seen_.end() && known->second.text == hash_of_text(content) && known->second.is_all();
}

bool KnownFiles::has_made(const std::string& task, const fs::path& path) const {
    const std::lock_guard held(lock_);
    for (fs::path at = real_path(path); at.has_relative_path(); at = at.parent_path())
        if (made_.contains(task + '\0' + at.string())) return true;
    return false;
}

void KnownFiles::warned_of(const std::string& task, const fs::path& file) {
    const std::lock_guard held(lock_);
    if (warned_of_.size() >= most) warned_of_.clear();
    warned_of_.insert(key(task, file));
}

bool KnownFiles::has_warned_of(const std::string& task, const fs::path& file) const {
    const std::lock_guard held(lock_);
    return warned_of_.contains(key(task, file));
}

} // namespace zizo
