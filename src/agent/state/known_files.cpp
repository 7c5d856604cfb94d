#include "agent/state/known_files.h"

#include "agent/state/paths.h"
#include "base/file_names.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr std::size_t most_tasks = 200; // the program runs for weeks

std::string key(const std::string& task, const fs::path& path) {
    return task + '\0' + real_path(path).string();
}

bool is_as_made(const fs::path& path, const FileIdentity& made) {
    const FileIdentity now = identity_of(path, LastLink::stays);
    return is_folder(path) ? now.number == made.number : has_same_text(now, made);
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

void KnownFiles::saw(const Reader& reader, const SeenText& seen) {
    const std::lock_guard held(lock_);
    if (seen_.size() >= most_tasks && !seen_.contains(reader)) seen_.clear();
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
    const auto& made = made_[task];
    for (auto& [reader, files] : seen_)
        if (reader.task == task)
            std::erase_if(files, [&](const auto& seen) {
                const auto own = made.find(seen.first);
                return own == made.end() || !is_as_made(own->first, own->second);
            });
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
}

void KnownFiles::made(const std::string& task, const fs::path& path) {
    const std::lock_guard held(lock_);
    if (made_.size() >= most_tasks && !made_.contains(task)) made_.clear();
    auto& files = made_[task];
    if (files.size() >= most) files.clear();
    files[real_place(path)] = identity_of(path, LastLink::stays);
}

bool KnownFiles::has_made(const std::string& task, const fs::path& path) const {
    const std::lock_guard held(lock_);
    const auto files = made_.find(task);
    if (files == made_.end()) return false;
    const auto made = files->second.find(real_place(path));
    return made != files->second.end() && is_as_made(path, made->second);
}

std::vector<fs::path> KnownFiles::all_made(const std::string& task) const {
    std::vector<fs::path> found;
    const std::lock_guard held(lock_);
    if (const auto files = made_.find(task); files != made_.end())
        for (const auto& [path, made] : files->second)
            if (is_as_made(path, made)) found.push_back(path);
    return found;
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

void KnownFiles::changed_while_open(const fs::path& mark) {
    const std::lock_guard held(lock_);
    if (marks_.size() >= most) marks_.clear();
    marks_[mark] = identity_of(mark, LastLink::stays);
}

bool KnownFiles::is_shown_as_before(const fs::path& mark) const {
    const std::lock_guard held(lock_);
    const auto known = marks_.find(mark);
    return known != marks_.end() && known->second == identity_of(mark, LastLink::stays);
}

} // namespace zizo
