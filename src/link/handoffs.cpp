#include "link/handoffs.h"

#include "agent/progress.h"
#include "agent/tool.h"
#include "base/text.h"
#include "chat/turn.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr std::size_t most_running = 2;
constexpr std::string_view run_prefix = "browser:";

constexpr char not_paired[] = "This browser isn't paired with Zuze Vuvurar. Copy the pairing code from Zuze "
                              "Vuvurar → Settings → Browser link into the extension's settings.";
constexpr char not_accepting[] =
    "Zuze Vuvurar is set to not accept tasks from the browser (Settings → Browser link).";
constexpr char preamble[] =
    "[This task was handed to you by Vere Dedovaz, the browser agent, which is working on a larger job in "
    "the user's browser. Do the PC-side part (terminal, files, folders, apps), then answer with a concise "
    "result the browser agent can use (paths written, command output, values found). Do not delegate back "
    "to the browser.]\n\n";

std::string run_of(const std::string& id) { return std::string(run_prefix) + id; }

std::string prompt_for(const std::string& task, const Json* options) {
    if (!options) return preamble + task;
    const ToolArguments given(*options);
    std::string prompt = preamble + working_folder_note(given.trimmed("cwd"));
    if (const auto context = given.trimmed("context"))
        prompt += fmt::format("[Context from the browser agent - use it as the data for this task]\n{}\n\n",
                              first_characters(*context, 12'000));
    return prompt + task;
}

AgentLogRequest history_entry(const std::string& task, const Result<std::string>& outcome) {
    AgentLogRequest entry{.task = "From the browser agent: " + task,
                          .result = outcome ? *outcome : "⚠️ " + outcome.error().sentence,
                          .kind = "handoff"};
    if (!outcome) entry.status = outcome.error().kind == FailureKind::stopped ? "cancelled" : "failed";
    return entry;
}

} // namespace

void Handoffs::link_desktop_task(ConnectionId from, const Json& frame) {
    const ToolArguments given(frame);
    const auto id = given.trimmed("id"), task = given.trimmed("task");
    if (!id) return;
    const auto link_refuse = [&](const char* why) {
        connections_.reply(from, "desktop_result", {{"id", *id}, {"ok", false}, {"error", why}});
    };
    if (!connections_.bridge_conn_linked(from)) return link_refuse(not_paired);
    if (!settings_.link_accepts_tasks()) return link_refuse(not_accepting);
    if (!task) return link_refuse("Empty task.");
    std::string prompt = prompt_for(*task, given.value("options"));

    const std::lock_guard held(lock_);
    const bool is_new = givers_.insert_or_assign(*id, from).second; // or else it is asked for once more
    if (is_new) {
        tasks_.link_task_create(*id, LinkDirection::from_browser, *task);
        queue_.push_back({*id, *task, std::move(prompt)});
    }
    tell_browser(*id, "desktop_accepted");
    move_up();
}

void Handoffs::link_desktop_cancel(const Json& frame) {
    const auto id = text_member(frame, "id");
    if (id && cancel(*id)) tasks_.link_task_step(*id, "tool-result", "Cancel requested by the browser");
}

void Handoffs::link_status_reply(ConnectionId from, const Json& frame) {
    const auto id = text_member(frame, "id");
    if (!id) return;
    Json status = {{"id", *id}, {"status", "unknown"}, {"step", ""}};
    if (const auto task = tasks_.find(*id); task && task->link_task_is_active()) {
        status["status"] = task->status == LinkTaskStatus::queued ? "queued" : "running";
        if (!task->steps.empty()) status["step"] = task->steps.back().message;
    }
    connections_.bridge_send(from, "status", std::move(status));
}

void Handoffs::link_forward_progress(std::string_view payload) {
    const Json event = parse_json(payload).value_or(Json());
    const std::string source = text_member(event, "source").value_or("");
    const std::string kind = text_member(event, "kind").value_or("tool");
    if (!source.starts_with(run_prefix) || kind == "done") return;
    const std::string id = source.substr(run_prefix.size());
    // A question shows the user all of a command, and is not masked yet.
    const std::string message = redact_secrets(text_member(event, "message").value_or(""));

    const std::lock_guard held(lock_);
    if (!givers_.contains(id)) return;
    tasks_.link_task_step(id, kind, message);
    tell_browser(id, "desktop_progress", {{"kind", kind}, {"message", message}});
}

bool Handoffs::cancel(const std::string& id) {
    {
        const std::lock_guard held(lock_);
        const auto is_it = [&](const Handoff& waiting) { return waiting.id == id; };
        if (!givers_.contains(id) || withdraw(is_it, "Cancelled before it started.")) return false;
    }
    services_.runs.cancel_run(run_of(id));
    return true;
}

void Handoffs::withdraw_tasks_of(ConnectionId browser) {
    const std::lock_guard held(lock_);
    withdraw([&](const Handoff& waiting) { return givers_.at(waiting.id) == browser; }, browser_disconnected);
}

void Handoffs::give_up_all() {
    std::unique_lock held(lock_);
    withdraw([](const Handoff&) { return true; }, browser_disconnected);
    const auto running = givers_;
    held.unlock();
    for (const auto& [id, giver] : running) {
        tasks_.link_task_step(id, "error", browser_disconnected);
        services_.runs.cancel_run(run_of(id));
    }
}

void Handoffs::run(const Handoff& handoff, std::shared_ptr<ActiveRun> registration, std::stop_token stop) {
    const auto outcome =
        services_.run_task({run_of(handoff.id), handoff.prompt, std::move(registration)}, std::move(stop));
    log_act_run_task(services_.backend, services_.workers, history_entry(handoff.task, outcome));
    const std::lock_guard held(lock_);
    link_desktop_result(handoff.id, outcome);
    move_up();
}

void Handoffs::move_up() {
    while (!queue_.empty() && givers_.size() - queue_.size() < most_running) {
        Handoff next = std::move(queue_.front());
        queue_.pop_front();
        start(std::move(next));
    }
    std::uint32_t position = 0;
    for (Handoff& waiting : queue_) {
        if (waiting.told_position == ++position) continue;
        waiting.told_position = position;
        tasks_.set_queue_position(waiting.id, position);
        tell_browser(waiting.id, "desktop_queued", {{"position", position}});
    }
}

void Handoffs::start(Handoff handoff) {
    const std::string id = handoff.id;
    tasks_.link_task_step(id, "plan", "Starting on the desktop");
    const bool started = services_.workers.run(
        [this, handoff = std::move(handoff),
         registration = std::make_shared<ActiveRun>(services_.runs, run_of(id))](
            std::stop_token stop) mutable { run(handoff, std::move(registration), std::move(stop)); });
    if (!started) link_desktop_result(id, fail("The desktop app isn't ready yet."));
}

bool Handoffs::withdraw(const std::function<bool(const Handoff&)>& wanted, const char* why) {
    const auto withdrawn = std::ranges::stable_partition(queue_, std::not_fn(wanted));
    if (withdrawn.empty()) return false;
    for (const Handoff& handoff : withdrawn)
        link_desktop_result(handoff.id, fail(why));
    queue_.erase(withdrawn.begin(), withdrawn.end());
    move_up();
    return true;
}

void Handoffs::link_desktop_result(const std::string& id, const Result<std::string>& outcome) {
    tasks_.link_task_finish(id, outcome);
    tell_browser(id, "desktop_result",
                 outcome ? Json{{"ok", true}, {"result", *outcome}}
                         : Json{{"ok", false}, {"error", outcome.error().sentence}});
    givers_.erase(id);
}

void Handoffs::tell_browser(const std::string& id, std::string_view type, Json fields) {
    fields["id"] = id;
    const ConnectionId giver = givers_.at(id);
    connections_.bridge_send(connections_.bridge_conn_linked(giver) ? giver : connections_.current(), type,
                             std::move(fields));
}

} // namespace zizo
