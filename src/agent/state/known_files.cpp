#include "agent/state/known_files.h"

#include "agent/state/paths.h"
#include "base/file_names.h"
#include "base/folder_entries.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr std::size_t most = 10'000, most_readers = 200; // the program runs for weeks

std::string key(const std::string& task, const fs::path& path) {
    return task + '\0' + real_path(path).string();
}

} // namespace

bool KnownFiles::Known::is_all() const {
    auto pieces = shown;
    std::ranges::sort(pieces);
    std::uint64_t reached = 0;
    for (const auto& [begin, end] : pieces)
        if (begin <= reached) reached = std::max(reached, end);
    return reached >= all_lines;
}

bool KnownFiles::is_as_known(const fs::path& file, const Known& known) {
    return has_same_text(identity_of(file, LastLink::is_followed), known.file);
}

// Else something of the user's may lie there. What comes into a folder gives that another time.
bool KnownFiles::is_untouched_since(fs::file_time_type time, const fs::path& path) {
    constexpr std::size_t most_looked_at = 1000;
    auto all = is_folder(path) ? entries_below(path, most_looked_at) : std::vector<fs::directory_entry>();
    if (all.size() >= most_looked_at) return false;
    all.emplace_back(path);
    return std::ranges::all_of(all, [&](const fs::directory_entry& each) {
        std::error_code missing;
        return each.last_write_time(missing) <= time && !missing;
    });
}

void KnownFiles::saw(const Reader& reader, const SeenText& seen) {
    const std::lock_guard held(lock_);
    if (seen_.size() >= most_readers && !seen_.contains(reader)) seen_.clear();
    Files& files = seen_[reader];
    if (files.size() >= most) files.clear();
    Known& known = files[real_path(seen.file)];
    if (!has_same_text(known.file, seen.state)) known = {.file = seen.state, .all_lines = seen.all_lines};
    known.shown.emplace_back(seen.first_line, seen.end);
}

void KnownFiles::saw_all(const Reader& reader, const fs::path& file) {
    const FileIdentity now = identity_of(file, LastLink::is_followed);
    if (now.is_there()) saw(reader, {.file = file, .state = now});
}

void KnownFiles::forget(const std::string& task) {
    const std::lock_guard held(lock_);
    std::erase_if(seen_, [&](const auto& each) { return each.first.task == task; });
}

bool KnownFiles::knows_all(const Reader& reader, const fs::path& file) const {
    const std::lock_guard held(lock_);
    const auto files = seen_.find(reader);
    if (files == seen_.end()) return false;
    const auto known = files->second.find(real_path(file));
    return known != files->second.end() && known->second.is_all() && is_as_known(file, known->second);
}

std::vector<fs::path> KnownFiles::all_known(const Reader& reader) const {
    std::vector<fs::path> found;
    const std::lock_guard held(lock_);
    if (const auto files = seen_.find(reader); files != seen_.end())
        for (const auto& [file, known] : files->second)
            if (known.is_all() && is_as_known(file, known)) found.push_back(file);
    return found;
}

void KnownFiles::go_on_from(const std::string& earlier_task, const std::string& task) {
    const std::lock_guard held(lock_);
    if (auto earlier = seen_.extract({earlier_task})) {
        earlier.key() = {task};
        seen_.insert(std::move(earlier));
    }
    const auto at_work = last_at_work_.find(earlier_task);
    if (at_work == last_at_work_.end()) return;
    const std::string begin = earlier_task + '\0';
    std::vector<std::string> made;
    for (auto each = made_.lower_bound(begin); each != made_.end() && each->starts_with(begin); ++each)
        if (const std::string path = each->substr(begin.size()); is_untouched_since(at_work->second, path))
            made.push_back(task + '\0' + path);
    made_.insert(made.begin(), made.end());
}

void KnownFiles::call_ended(const std::string& task) {
    const std::lock_guard held(lock_);
    if (last_at_work_.size() >= most) last_at_work_.clear();
    last_at_work_[task] = fs::file_time_type::clock::now();
}

void KnownFiles::made(const std::string& task, const fs::path& path) {
    const std::lock_guard held(lock_);
    if (made_.size() >= most) made_.clear();
    made_.insert(key(task, path));
}

bool KnownFiles::has_made(const std::string& task, const fs::path& path) const {
    const std::lock_guard held(lock_);
    const auto first = made_.lower_bound(task + '\0');
    if (first == made_.end() || !first->starts_with(task + '\0')) return false;
    for (fs::path at = real_path(path); at.has_relative_path(); at = at.parent_path())
        if (made_.contains(task + '\0' + at.string())) return true;
    return false;
}

void KnownFiles::holds_users(const std::string& task, const fs::path& path) {
    const std::lock_guard held(lock_);
    for (fs::path at = real_path(path); at.has_relative_path(); at = at.parent_path())
        made_.erase(task + '\0' + at.string());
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
