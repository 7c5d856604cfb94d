#include "link/delegations.h"

#include "agent/progress.h"
#include "base/encoding.h"
#include "base/text.h"
#include "link/zizo_files.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr char no_browser[] =
    "No browser extension is connected. Open a Chromium browser (Chrome/Edge/Comet) with the Vere Dedovaz "
    "extension installed and signed in, then try again.";
constexpr char browser_not_linked[] =
    "The browser is connected but not linked to this Zuze Vuvurar. Sign in to the extension with the same "
    "account as Zuze Vuvurar (it links automatically), or enter the pairing code from Agents → Browser link "
    "in the extension's settings.";

Result<std::string> outcome_in(Json&& frame) {
    if (bool_member(frame, "ok") == true) {
        Json& result = frame["result"]; // with files in it, it is long
        return result.is_string() ? std::move(result.get_ref<std::string&>()) : "";
    }
    const std::string error = text_member(frame, "error").value_or("The browser task failed.");
    return fail(error, error == "cancelled" ? FailureKind::stopped : FailureKind::other);
}

} // namespace

Json delegation_options(const ToolArguments& arguments) {
    Json options = Json::object();
    for (const char* key : {"url", "context"})
        if (const auto text = arguments.trimmed(key)) options[key] = first_characters(*text, 20'000);
    return options;
}

Result<std::string> Delegations::tool_delegate_to_browser(std::string_view source,
                                                          std::string_view instruction, const Json& options,
                                                          std::stop_token stop) {
    const bool linked = connections_.bridge_wait_linked(10s, stop);
    if (stop.stop_requested()) return fail("cancelled", FailureKind::stopped);
    if (!linked)
        return fail(connections_.bridge_snapshot().connected ? browser_not_linked : no_browser,
                    FailureKind::unreachable);

    // Under the lock, so that neither the browser's answer nor its leaving comes before the task is known.
    std::unique_lock held(lock_);
    const ConnectionId browser = connections_.current();
    const std::string id = fmt::format("t{}-{}", delegation_seq_++, replace_all(random_uuid(), "-", ""));
    if (!connections_.bridge_send(browser, "delegate",
                                  {{"id", id}, {"task", instruction}, {"options", options}})) {
        held.unlock();
        memory_.bridge_memory_task_failed({"link dropped while sending"});
        return fail("Failed to send the task to the browser extension (link dropped).");
    }
    pending_delegations_.push_back({id, std::string(source), browser});
    delegation_results_.emplace(id, Uncollected{clock_.steady_now()});
    tasks_.link_task_create(id, LinkDirection::to_browser, instruction);
    return id;
}

Result<std::string> Delegations::tool_check_browser_task(const std::string& id, std::chrono::seconds limit,
                                                         std::stop_token stop) {
    auto collected = collect(id, limit, stop);
    if (stop.stop_requested()) {
        const std::lock_guard held(lock_);
        delegation_results_.erase(id);
        return fail("cancelled", FailureKind::stopped);
    }
    if (!collected && collected.error() == Missing::still_running) {
        bridge_cancel_browser_task(id);
        bridge_fail_delegation(
            id, {fmt::format("The browser task timed out after {}s (the extension was told to stop).",
                             limit.count()),
                 FailureKind::timed_out});
        collected = collect(id, 0s, stop);
    }
    if (!collected) return fail(fmt::format("No pending browser task with id \"{}\".", id));
    return std::move(*collected);
}

std::expected<Result<std::string>, Delegations::Missing>
Delegations::collect(const std::string& id, Milliseconds limit, std::stop_token stop) {
    std::unique_lock held(lock_);
    const auto found = delegation_results_.find(id);
    if (found == delegation_results_.end()) return std::unexpected(Missing::unknown);
    Uncollected& waiting = found->second;
    if (waiting.awaited) return std::unexpected(Missing::awaited_by_another);
    waiting.awaited = true;
    const bool answered = answered_.wait_for(held, stop, limit, [&] { return waiting.outcome.has_value(); });
    waiting.awaited = false;
    // Who has left gets no answer, and may ask again.
    if (!answered || stop.stop_requested()) return std::unexpected(Missing::still_running);
    Uncollected task = std::move(delegation_results_.extract(found).mapped());
    held.unlock();

    if (*task.outcome)
        memory_.bridge_memory_task_finished(
            std::chrono::duration_cast<std::chrono::seconds>(clock_.steady_now() - task.started));
    else
        memory_.bridge_memory_task_failed(task.outcome->error());
    return std::move(*task.outcome);
}

void Delegations::bridge_cancel_browser_task(const std::string& id) {
    const auto task = find_pending(id);
    connections_.bridge_send(task ? task->conn_id : connections_.current(), "cancel", {{"id", id}});
}

bool Delegations::bridge_steer_browser_task(const std::string& id, std::string_view text) {
    const auto task = find_pending(id);
    return task && connections_.bridge_send(task->conn_id, "steer", {{"id", id}, {"text", text}});
}

void Delegations::cancel_tasks_of(std::string_view source) {
    const std::string sub_agents = fmt::format("sub:{}:", replace_all(std::string(source), ":", "-"));
    for (const auto& task : pending([&](const PendingDelegation& task) {
             return task.source == source || task.source.starts_with(sub_agents);
         }))
        bridge_cancel_browser_task(task.id);
}

bool Delegations::steer_tasks_of(std::string_view source, std::string_view text) {
    bool sent = false;
    for (const auto& task : pending([&](const PendingDelegation& task) { return task.source == source; }))
        sent |= bridge_steer_browser_task(task.id, text);
    return sent;
}

void Delegations::bridge_fail_delegation(const std::string& id, Failure failure) {
    finish(id, std::unexpected(std::move(failure)));
}

void Delegations::give_up_tasks_of(ConnectionId browser) {
    for (const auto& task : pending([&](const PendingDelegation& task) { return task.conn_id == browser; })) {
        connections_.reply(browser, "cancel", {{"id", task.id}}); // it may be there still, only not linked
        bridge_fail_delegation(task.id, {browser_disconnected});
    }
}

void Delegations::look_after_silent_tasks() {
    const LinkTasks::Silent silent = tasks_.mark_stalled_tasks();
    for (const std::string& id : silent.for_a_while)
        if (const auto task = find_pending(id))
            connections_.bridge_send(task->conn_id, "status_request", {{"id", id}});
    for (const std::string& id : silent.for_too_long)
        bridge_fail_delegation(id, {"The browser agent stopped responding (no progress for 5 minutes)."});
}

std::size_t Delegations::tasks_running() const {
    const std::lock_guard held(lock_);
    return pending_delegations_.size();
}

void Delegations::take_result(ConnectionId from, Json frame) {
    const auto task = task_of_frame(from, frame);
    if (!task) return;
    auto outcome = outcome_in(std::move(frame));
    if (outcome) outcome = save_browser_files(files_, task->source, std::move(*outcome));
    finish(task->id, std::move(outcome));
}

void Delegations::take_progress(ConnectionId from, const Json& frame) {
    const auto task = task_of_frame(from, frame);
    const std::string said = text_member(frame, "message").value_or("");
    if (!task || is_blank(said)) return;
    const std::string kind = text_member(frame, "kind").value_or("tool");
    // Masked before it is cut: the beginning of a credential would not be recognised as one.
    const std::string message =
        truncate_ellipsis_n(redact_secrets(mark_browser_files(std::string(trim(said)))), 600);
    tasks_.link_task_step(task->id, kind, message);
    emit_progress_event(events_, {.source = task->source,
                                  .kind = "tool-result",
                                  .message = (kind == "thinking" ? "🌐 Browser: " : "🌐 ") + message,
                                  .remark = Remark::status});
}

void Delegations::link_browser_status(ConnectionId from, const Json& frame) {
    const auto task = task_of_frame(from, frame);
    if (!task) return;
    if (text_member(frame, "state") != "running")
        return bridge_fail_delegation(
            task->id, {"The browser agent lost this task (the extension may have restarted). Try again."});
    const std::string step = redact_secrets(text_member(frame, "step").value_or(""));
    tasks_.link_task_step(task->id, "tool-result",
                          "Browser agent still working" + (step.empty() ? "" : ": " + step));
}

std::vector<Delegations::PendingDelegation>
Delegations::pending(const std::function<bool(const PendingDelegation&)>& wanted) const {
    const std::lock_guard held(lock_);
    std::vector<PendingDelegation> found;
    std::ranges::copy_if(pending_delegations_, std::back_inserter(found), wanted);
    return found;
}

std::optional<Delegations::PendingDelegation> Delegations::find_pending(std::string_view id) const {
    const auto found = pending([&](const PendingDelegation& task) { return task.id == id; });
    return found.empty() ? std::nullopt : std::optional(found.front());
}

std::optional<Delegations::PendingDelegation> Delegations::task_of_frame(ConnectionId from,
                                                                         const Json& frame) const {
    const auto task = find_pending(text_member(frame, "id").value_or(""));
    return task && task->conn_id == from ? task : std::nullopt;
}

// The first outcome of a task is its only one.
void Delegations::finish(const std::string& id, Result<std::string> outcome) {
    const std::lock_guard held(lock_);
    if (std::erase_if(pending_delegations_, [&](const PendingDelegation& task) { return task.id == id; }) ==
        0)
        return;
    tasks_.link_task_finish(id, outcome);
    if (const auto wanted = delegation_results_.find(id); wanted != delegation_results_.end())
        wanted->second.outcome = std::move(outcome);
    answered_.notify_all();
}

} // namespace zizo
