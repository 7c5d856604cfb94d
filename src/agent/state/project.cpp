#include "agent/state/project.h"

#include "agent/state/paths.h"
#include "base/text.h"

#include <algorithm>
#include <filesystem>
#include <utility>

namespace zizo {

namespace {

constexpr std::string_view tag = "[Project folder:";

} // namespace

std::optional<std::string> project_folder_from_task(std::string_view task) {
    task = trim_start(task);
    const std::size_t end = task.find(']');
    if (!task.starts_with(tag) || end == std::string_view::npos) return std::nullopt;
    std::string_view folder = task.substr(tag.size(), end - tag.size());
    for (std::string_view rest : {" — work inside", " - work inside", " — ", " -- "}) {
        const std::size_t start = folder.find(rest);
        if (start == std::string_view::npos) continue;
        folder = folder.substr(0, start);
        break;
    }
    folder = trim(folder);
    return folder.empty() ? std::nullopt : std::optional(std::string(folder));
}

std::string_view strip_project_folder_tag(std::string_view task) {
    task = trim_start(task);
    const std::size_t end = task.find(']');
    if (!task.starts_with(tag) || end == std::string_view::npos) return task;
    return trim_start(task.substr(end + 1));
}

std::string path_compare_key(std::string_view path) {
    path = trim(path);
    path = path.substr(0, path.find_last_not_of("\\/") + 1);
    std::string key = lower_case(path);
    std::ranges::replace(key, '\\', '/');
    return key;
}

void RunFiles::begin(std::string_view run_id, std::optional<std::string> project_folder) {
    const std::lock_guard held(lock_);
    runs_.insert_or_assign(std::string(run_id), Files{std::move(project_folder), {}});
}

std::vector<std::string> RunFiles::end(std::string_view run_id) {
    const std::lock_guard held(lock_);
    const auto run = runs_.find(run_id);
    if (run == runs_.end()) return {};
    std::vector<std::string> lines = std::move(run->second.lines);
    runs_.erase(run);
    return lines;
}

std::optional<std::string> RunFiles::project_folder(std::string_view run_id) const {
    const std::lock_guard held(lock_);
    const auto run = runs_.find(run_id);
    return run == runs_.end() ? std::nullopt : run->second.project_folder;
}

void RunFiles::empty_scratch_folder(bool still_needed) {
    std::call_once(scratch_emptied_, [&] {
        if (still_needed) return;
        std::error_code stays;
        for (const auto& entry : std::filesystem::directory_iterator(agent_scratch_dir(), stays))
            std::filesystem::remove_all(entry, stays);
    });
}

void RunFiles::add_file_line(std::string_view run_id, std::string line) {
    const std::lock_guard held(lock_);
    if (const auto run = runs_.find(run_id); run != runs_.end()) run->second.lines.push_back(std::move(line));
}

} // namespace zizo
