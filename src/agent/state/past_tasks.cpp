#include "agent/state/past_tasks.h"

#include "agent/state/paths.h"
#include "base/encoding.h"
#include "base/folder_entries.h"
#include "base/json.h"
#include "base/log.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr auto kept_for = 72h;

std::optional<PastTask> read(const fs::path& file) {
    const auto text = read_file(file);
    auto task = text ? read_json<PastTask>(*text) : std::unexpected(text.error());
    return task ? std::optional(std::move(*task)) : std::nullopt;
}

void write(const fs::path& file, const PastTask& task) {
    const auto written = replace_file(file, write_record(task), Access::only_the_owner, SafeFrom::crashes);
    if (!written) log("agent", "the next task won't know of this one: " + written.error().sentence);
}

} // namespace

PastTasks::PastTasks(fs::path folder, Clock& clock)
    : folder_(std::move(folder)), clock_(clock), start_(random_uuid()) {}

fs::path PastTasks::file_of(std::string_view id) const { return folder_ / (file_name_of_run(id) + ".json"); }

void PastTasks::keep(const Mandate& mandate, const TaskPlace& place, std::string_view task,
                     std::string_view status, const RunLedger& ledger) {
    const std::lock_guard held(lock_);
    last_kept_ = std::max(last_kept_ + 1, std::uint64_t(clock_.unix_milliseconds()));
    write(file_of(mandate.id), {.id = mandate.id,
                                .source = place.source,
                                .user = place.user,
                                .start = start_,
                                .conversation = place.conversation,
                                .task = std::string(task),
                                .status = std::string(status),
                                .updated_at_ms = last_kept_,
                                .ledger = ledger.kept(),
                                .answers = mandate.answers(),
                                .origins = mandate.origins.known()});
}

void PastTasks::was_filed(std::string_view id, const std::string& conversation) {
    const std::lock_guard held(lock_);
    const fs::path file = file_of(id);
    auto task = read(file);
    if (!task || task->conversation == conversation) return;
    task->conversation = conversation;
    write(file, *task);
}

void PastTasks::moved(const std::string& earlier, const std::string& now) {
    const std::lock_guard held(lock_);
    for (PastTask& task : all()) {
        if (task.conversation != earlier) continue;
        task.conversation = now;
        write(file_of(task.id), task);
    }
}

void PastTasks::came_back(std::string_view id) {
    const std::lock_guard held(lock_);
    const fs::path file = file_of(id);
    auto task = read(file);
    if (!task || !task->conversation.empty() || task->start == start_) return;
    task->start = start_;
    write(file, *task);
}

std::vector<PastTask> PastTasks::all() const {
    std::vector<PastTask> tasks;
    for (const fs::path& file : entries_in(folder_))
        if (auto task = read(file)) tasks.push_back(std::move(*task));
    return tasks;
}

std::vector<PastTask> PastTasks::at(const TaskPlace& place) const {
    std::unique_lock held(lock_);
    std::vector<PastTask> tasks = all();
    held.unlock();
    std::erase_if(tasks, [&](const PastTask& task) {
        const bool belongs = task.conversation.empty() ? task.source == place.source && task.start == start_
                                                       : task.conversation == place.conversation;
        return !belongs || task.user != place.user;
    });
    std::ranges::stable_sort(tasks, std::greater(), &PastTask::updated_at_ms);
    return tasks;
}

std::vector<std::string> PastTasks::in_conversation_of(const std::string& id) const {
    std::vector<std::string> ids = {id};
    const auto own = [&] {
        const std::lock_guard held(lock_);
        return read(file_of(id));
    }();
    if (!own) return ids;
    for (PastTask& task : at({own->source, own->conversation, own->user}))
        if (task.id != id) ids.push_back(std::move(task.id));
    return ids;
}

bool PastTasks::was_interrupted(const std::string& id) const {
    const std::lock_guard held(lock_);
    const auto task = read(file_of(id));
    return task && task->status != "done";
}

void PastTasks::remove_old() const { remove_old_files(folder_, kept_for, clock_); }

} // namespace zizo
