#include "link/bridge_memory.h"

#include "base/text.h"

namespace zizo {

BridgeMemory::BridgeMemory(const std::optional<fs::path>& folder, Clock& clock)
    : file_(folder, "bridge_memory.json", SafeFrom::crashes), clock_(clock) {}

void BridgeMemory::record_connection() {
    change(Save::from_time_to_time, [&](BridgeHistory& history) {
        history.last_connected_ms = clock_.unix_milliseconds();
        ++history.connects_total;
    });
}

void BridgeMemory::record_disconnection() {
    change(Save::from_time_to_time,
           [&](BridgeHistory& history) { history.last_disconnected_ms = clock_.unix_milliseconds(); });
}

void BridgeMemory::record_link(std::string_view via) {
    change(Save::now, [&](BridgeHistory& history) {
        history.last_paired_ms = clock_.unix_milliseconds();
        history.paired_via = via;
        ++history.pairs_total;
        history.last_link_failure.reset();
    });
}

void BridgeMemory::record_link_refusal(std::string_view reason) {
    change(Save::now, [&](BridgeHistory& history) {
        history.last_link_failure = reason;
        history.last_link_failure_ms = clock_.unix_milliseconds();
    });
}

void BridgeMemory::bridge_memory_task_finished(std::chrono::seconds duration) {
    change(Save::from_time_to_time, [&](BridgeHistory& history) {
        ++history.tasks_ok;
        history.consecutive_task_failures = 0;
        history.last_task_secs = duration.count();
    });
}

void BridgeMemory::bridge_memory_task_failed(const Failure& failure) {
    // The extension has only words to tell that its user stopped a task.
    if (lower_case(failure.sentence).contains("cancel")) return;
    change(Save::now, [&](BridgeHistory& history) {
        ++history.tasks_failed;
        if (failure.kind == FailureKind::timed_out) ++history.tasks_timed_out;
        ++history.consecutive_task_failures;
        history.last_task_error = first_characters(failure.sentence, 200);
        history.last_task_error_ms = clock_.unix_milliseconds();
    });
}

BridgeHistory BridgeMemory::state() const {
    const std::lock_guard held(lock_);
    return state_ ? *state_ : file_.get();
}

void BridgeMemory::change(Save when, const std::function<void(BridgeHistory&)>& edit) {
    constexpr Milliseconds between_saves = 15s;
    const std::lock_guard held(lock_);
    if (!state_) state_ = file_.get();
    edit(*state_);
    const auto now = clock_.steady_now();
    if (when == Save::from_time_to_time && saved_at_ && now - *saved_at_ < between_saves) return;
    saved_at_ = now;
    (void)file_.change([&](BridgeHistory& stored) { stored = *state_; }); // statistics stop nothing
}

} // namespace zizo
