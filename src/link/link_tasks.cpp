/*
 * Holds the records of the tasks and sends each changed one out as an event. Steps, queue
 * positions and endings find their record through active(), which gives none for an unknown or
 * finished task, so late news is dropped. touch() notes when a task was last heard of, and
 * mark_stalled_tasks(), which has to be called again and again, measures the silence from there.
 */
#include "link/link_tasks.h"

#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr std::ptrdiff_t most_finished = 30;
constexpr std::size_t most_steps = 80;
constexpr Milliseconds stalled_after = 45s, between_requests = 30s, lost_after = 5min;

std::string clip_text(std::string_view text, std::size_t most) {
    return truncate_ellipsis_n(trim(text), most);
}

bool is_finished(const LinkTask& task) { return !task.link_task_is_active(); }

} // namespace

void LinkTasks::link_task_create(std::string id, LinkDirection direction, std::string_view title) {
    LinkTask task{std::move(id), direction, clip_text(title, 160),
                  direction == LinkDirection::from_browser ? LinkTaskStatus::queued
                                                           : LinkTaskStatus::running};
    touch(task);
    task.started_ms = task.updated_ms;

    const std::lock_guard held(lock_);
    // A new task with a known id replaces the old record, whether or not that had ended.
    std::erase_if(tasks_, [&](const LinkTask& older) { return older.id == task.id; });
    // The list is in order of creation, so the oldest finished ones go first. Active tasks are
    // never dropped, however many there are.
    while (std::ranges::count_if(tasks_, is_finished) > most_finished)
        tasks_.erase(std::ranges::find_if(tasks_, is_finished));
    emit_bridge_task(tasks_.emplace_back(std::move(task)));
}

// Does not touch() the task: that would clear the position and count as a sign of life.
void LinkTasks::set_queue_position(std::string_view id, std::uint32_t position) {
    const std::lock_guard held(lock_);
    LinkTask* task = active(id);
    if (!task) return;
    task->queue_position = position;
    emit_bridge_task(*task);
}

void LinkTasks::link_task_step(std::string_view id, std::string_view kind, std::string_view message) {
    const std::lock_guard held(lock_);
    LinkTask* task = active(id);
    if (!task) return;
    touch(*task);
    // Any step also wakes a stalled task. One that waits for a confirmation cannot stall, since
    // only running ones are checked for silence.
    task->status = kind == "confirm" ? LinkTaskStatus::waiting : LinkTaskStatus::running;
    if (!is_blank(message))
        task->steps.push_back(
            {std::string(first_characters(kind, 40)), clip_text(message, 400), task->updated_ms});
    if (task->steps.size() > most_steps) task->steps.erase(task->steps.begin());
    emit_bridge_task(*task);
}

void LinkTasks::link_task_finish(std::string_view id, const Result<std::string>& outcome) {
    const std::lock_guard held(lock_);
    LinkTask* task = active(id);
    if (!task) return;
    touch(*task);
    if (outcome) {
        task->status = LinkTaskStatus::done;
        task->result = clip_text(*outcome, 800);
    } else if (outcome.error().kind == FailureKind::stopped) {
        task->status = LinkTaskStatus::cancelled;
    } else {
        task->status = LinkTaskStatus::failed;
        task->error = clip_text(outcome.error().sentence, 400);
    }
    emit_bridge_task(*task);
}

// A task for the browser, last heard of at 0 s, is stalled and asked about at 45 s, asked about
// again whenever more than 30 s have passed, and listed in for_too_long after 5 minutes, at each
// call until somebody finishes it. asked_at may stay when news comes: the next stall is at least
// 45 s later, which is more than the 30.
LinkTasks::Silent LinkTasks::mark_stalled_tasks() {
    const std::lock_guard held(lock_);
    const auto now = clock_.steady_now();
    Silent silent;
    for (LinkTask& task : tasks_) {
        if (task.status == LinkTaskStatus::running && now - task.heard_at >= stalled_after) {
            task.status = LinkTaskStatus::stalled;
            emit_bridge_task(task);
        }
        if (task.status != LinkTaskStatus::stalled || task.direction != LinkDirection::to_browser) continue;
        if (now - task.heard_at > lost_after) {
            silent.for_too_long.push_back(task.id);
        } else if (!task.asked_at || now - *task.asked_at > between_requests) {
            task.asked_at = now;
            silent.for_a_while.push_back(task.id);
        }
    }
    return silent;
}

std::optional<LinkTask> LinkTasks::find(std::string_view id) const {
    const std::lock_guard held(lock_);
    const auto task = std::ranges::find(tasks_, id, &LinkTask::id);
    return task == tasks_.end() ? std::nullopt : std::optional(*task);
}

std::vector<LinkTask> LinkTasks::link_tasks() const {
    const std::lock_guard held(lock_);
    return tasks_;
}

std::vector<LinkTask> LinkTasks::link_clear_finished() {
    const std::lock_guard held(lock_);
    std::erase_if(tasks_, is_finished);
    return tasks_;
}

// With the lock held. The pointer holds until tasks_ grows or shrinks.
LinkTask* LinkTasks::active(std::string_view id) {
    const auto task = std::ranges::find(tasks_, id, &LinkTask::id);
    return task == tasks_.end() || is_finished(*task) ? nullptr : &*task;
}

// Whatever is heard of a task, it waits in no queue any more.
void LinkTasks::touch(LinkTask& task) const {
    task.updated_ms = clock_.unix_milliseconds();
    task.heard_at = clock_.steady_now();
    task.queue_position.reset();
}

} // namespace zizo
