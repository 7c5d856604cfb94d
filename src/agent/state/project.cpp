/*
 * Reads what stands in brackets before a task, and keeps a few facts about runs while they go on.
 * The functions that read and strip the folder share end_of_tag(), so both agree on where the tag
 * closes. strip_project_folder_tag() and own_words_of() return views into the caller's text, which
 * has to outlive them. RunFiles knows a run from begin() to end(); for other ids it gives nothing
 * and drops their lines.
 */
#include "agent/state/project.h"

#include "base/regular_expression.h"
#include "base/text.h"

#include <algorithm>
#include <filesystem>
#include <utility>

namespace zizo {

namespace {

constexpr std::string_view tag = "[Project folder:";

// Where the tag closes. A folder may have brackets in its name.
std::size_t end_of_tag(std::string_view task) {
    if (!task.starts_with(tag)) return std::string_view::npos;
    // The note decides first if it is in the first line: the bracket in "/a]b — work inside ..."
    // would otherwise close the tag too early. Without a note brackets are counted, so "[Project
    // folder: /a[1]]" closes at its last one.
    for (const std::string_view rest : {" — work inside", " - work inside"})
        if (const std::size_t start = task.find(rest); start < task.find('\n')) return task.find(']', start);
    int open = 0;
    for (std::size_t at = 0; at < task.size(); ++at) {
        open += task[at] == '[' ? 1 : task[at] == ']' ? -1 : 0;
        if (open == 0) return at;
    }
    return task.find(']');
}

} // namespace

std::optional<std::string> project_folder_from_task(std::string_view task) {
    task = trim_start(task);
    const std::size_t end = end_of_tag(task);
    if (end == std::string_view::npos) return std::nullopt;
    std::string_view folder = task.substr(tag.size(), end - tag.size());
    // The longer endings come first, so that "/a — b — work inside this" gives "/a — b" and not
    // "/a".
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
    const std::size_t end = end_of_tag(task);
    return end == std::string_view::npos ? task : trim_start(task.substr(end + 1));
}

std::string_view own_words_of(std::string_view task) {
    // With a text below it as framed() has it, or without one.
    static const RegularExpression told_before(R"(^(?:\[.*\]\n(?:(```+)(?s:.*?)\n\1\n)?\n)+)");
    task = strip_project_folder_tag(task);
    const auto told = told_before.find(task);
    return told ? task.substr(told->end) : task;
}

std::string path_compare_key(std::string_view path) {
    path = trim(path);
    // A path of nothing but slashes gives an empty key, since npos + 1 is 0. "C:\Shop\" becomes
    // "c:/shop".
    path = path.substr(0, path.find_last_not_of("\\/") + 1);
    std::string key = lower_case(path);
    std::ranges::replace(key, '\\', '/');
    return key;
}

void RunFiles::begin(std::string_view run_id, std::optional<std::string> project_folder) {
    const std::lock_guard held(lock_);
    // Beginning the same id again drops the lines gathered so far.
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

void RunFiles::add_file_line(std::string_view run_id, std::string line) {
    const std::lock_guard held(lock_);
    if (const auto run = runs_.find(run_id); run != runs_.end()) run->second.lines.push_back(std::move(line));
}

} // namespace zizo
