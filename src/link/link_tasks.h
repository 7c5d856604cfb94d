#pragma once

#include "base/clock.h"
#include "base/result.h"
#include "platform/events.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

enum class LinkDirection { from_browser, to_browser };
NAMES(LinkDirection, from_browser, to_browser)

enum class LinkTaskStatus { queued, running, waiting, stalled, done, failed, cancelled };
NAMES(LinkTaskStatus, queued, running, waiting, stalled, done, failed, cancelled)

struct LinkStep {
    std::string kind, message;
    std::int64_t at_ms = 0;

    FIELDS(LinkStep, kind, message, at_ms)
};

// A task between the desktop and the browser, as the user follows it: the event "bridge-task".
struct LinkTask {
    std::string id;
    LinkDirection direction{};
    std::string title;
    LinkTaskStatus status{};
    std::vector<LinkStep> steps{}; // the newest
    std::int64_t started_ms = 0, updated_ms = 0;
    std::optional<std::string> result{}, error{};
    std::optional<std::uint32_t> queue_position{}; // from 1

    // By a clock that stands still while the computer sleeps, and that nobody sets.
    std::chrono::steady_clock::time_point heard_at{};
    std::optional<std::chrono::steady_clock::time_point> asked_at{};

    bool link_task_is_active() const { return status < LinkTaskStatus::done; }

    FIELDS(LinkTask, id, direction, title, status, steps, started_ms, updated_ms, result, error,
           queue_position)
};

// The tasks of both directions. One that has ended never changes again. From any thread; events go out under
// the lock, since pages replace whole records and must not get an older one last.
class LinkTasks {
public:
    LinkTasks(Events& events, Clock& clock) : events_(events), clock_(clock) {}

    void link_task_create(std::string id, LinkDirection direction, std::string_view title);
    void set_queue_position(std::string_view id, std::uint32_t position);
    void link_task_step(std::string_view id, std::string_view kind, std::string_view message);
    void link_task_finish(std::string_view id, const Result<std::string>& outcome);

    // Of the tasks that the browser works on: those to ask about, and those to give up.
    struct Silent {
        std::vector<std::string> for_a_while, for_too_long;
    };
    Silent mark_stalled_tasks();

    std::optional<LinkTask> find(std::string_view id) const;
    std::vector<LinkTask> link_tasks() const; // the oldest first
    std::vector<LinkTask> link_clear_finished();

private:
    LinkTask* active(std::string_view id);
    void touch(LinkTask& task) const;
    void emit_bridge_task(const LinkTask& task) const { events_.emit("bridge-task", task); }

    Events& events_;
    Clock& clock_;
    mutable std::mutex lock_;
    std::vector<LinkTask> tasks_;
};

} // namespace zizo
