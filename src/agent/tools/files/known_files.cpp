#include "agent/tools/files/known_files.h"

#include "agent/state/paths.h"

namespace zizo {

namespace {

std::string key(const std::string& run_id, const fs::path& file) {
    return run_id + '\0' + real_path(file).string();
}

std::size_t hash(std::string_view content) { return std::hash<std::string_view>()(content); }

} // namespace

void KnownFiles::saw(const std::string& run_id, const fs::path& file, std::string_view content) {
    constexpr std::size_t most = 10'000; // the program runs for weeks
    const std::lock_guard held(lock_);
    if (seen_.size() >= most) seen_.clear();
    seen_[key(run_id, file)] = hash(content);
}

void KnownFiles::changed(const std::string& run_id, const fs::path& file, std::string_view before,
                         std::string_view after) {
    const std::lock_guard held(lock_);
    const auto seen = seen_.find(key(run_id, file));
    if (seen != seen_.end() && seen->second == hash(before)) seen->second = hash(after);
}

bool KnownFiles::is_outdated(const std::string& run_id, const fs::path& file, std::string_view content) {
    const std::lock_guard held(lock_);
    const auto seen = seen_.find(key(run_id, file));
    return seen != seen_.end() && seen->second != hash(content);
}

} // namespace zizo
