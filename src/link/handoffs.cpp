#include "link/handoffs.h"

#include "agent/progress.h"
#include "agent/tool.h"
#include "base/outside_text.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

namespace zizo {

namespace {

constexpr std::ptrdiff_t most_running = 2;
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
        prompt += framed("[Context from the browser agent - use it as the data for this task]",
                         first_characters(*context, 12'000)) +
                  "\n\n";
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
    Handoff* handoff = find_given(from, *id, *task);
    if (handoff) { // it is asked for once more
        handoff->giver = from;
    } else {
        handoff = &handoffs_.emplace_back(
            Handoff{free_id(*id), *id, *task, std::move(prompt), services_.backend.present_user(), from});
        tasks_.link_task_create(handoff->id, LinkDirection::from_browser, *task);
    }
    tell_browser(*handoff, "desktop_accepted");
    move_up();
}

void Handoffs::link_desktop_cancel(ConnectionId from, const Json& frame) {
    std::unique_lock held(lock_);
    const Handoff* handoff = find_given(from, text_member(frame, "id").value_or(""));
    if (!handoff) return;
    const std::string id = handoff->id;
    held.unlock();
    if (cancel(id)) tasks_.link_task_step(id, "tool-result", "Cancel requested by the browser");
}

void Handoffs::link_status_reply(ConnectionId from, const Json& frame) {
    const auto id = text_member(frame, "id");
    if (!id) return;
    Json status = {{"id", *id}, {"status", "unknown"}, {"step", ""}};
    const std::lock_guard held(lock_);
    if (const Handoff* handoff = find_given(from, *id)) {
        status["status"] = handoff->runs ? "running" : "queued";
        if (const auto task = tasks_.find(handoff->id); task && !task->steps.empty())
            status["step"] = task->steps.back().message;
    }
    connections_.bridge_send(from, "status", std::move(status));
}

void Handoffs::link_forward_progress(std::string_view payload) {
    const Json event = parse_json(payload).value_or(Json());
    const std::string source = text_member(event, "source").value_or("");
    const std::string kind = text_member(event, "kind").value_or("tool");
    if (!source.starts_with(run_prefix)) return;
    // A question shows the user all of a command, and is not masked yet.
    const std::string message = redact_secrets(text_member(event, "message").value_or(""));

    const std::lock_guard held(lock_);
    Handoff* handoff = find(source.substr(run_prefix.size()));
    if (!handoff) return;
    if (kind == "done") return;
    tasks_.link_task_step(handoff->id, kind, message);
    tell_browser(*handoff, "desktop_progress", {{"kind", kind}, {"message", message}});
}

bool Handoffs::cancel(const std::string& id) {
    {
        const std::lock_guard held(lock_);
        const auto is_it = [&](const Handoff& waiting) { return waiting.id == id; };
        if (!find(id) || withdraw(is_it, "Cancelled before it started.")) return false;
    }
    services_.runs.cancel_run(run_of(id));
    return true;
}

void Handoffs::give_up_tasks_of(ConnectionId browser) {
    give_up([=](const Handoff& handoff) { return handoff.giver == browser; });
}

void Handoffs::give_up_all() {
    give_up([](const Handoff&) { return true; });
}

void Handoffs::user_leaves() {
    const std::lock_guard held(lock_);
    withdraw([](const Handoff& handoff) { return handoff.user.has_left(); },
             "The user has signed out of Zuze Vuvurar.");
}

void Handoffs::give_up(const Wanted& wanted) {
    std::vector<std::string> running;
    {
        const std::lock_guard held(lock_);
        withdraw(wanted, browser_disconnected);
        for (const Handoff& handoff : handoffs_)
            if (wanted(handoff)) running.push_back(handoff.id);
    }
    for (const std::string& id : running) {
        tasks_.link_task_step(id, "error", browser_disconnected);
        services_.runs.cancel_run(run_of(id));
    }
}

void Handoffs::run(const Handoff& handoff, std::shared_ptr<ActiveRun> registration, std::stop_token stop) {
    const auto outcome =
        services_.run_task({run_of(handoff.id), handoff.user, handoff.prompt, std::move(registration)},
                           std::move(stop));
    services_.history.file(handoff.user, history_entry(handoff.task, outcome));
    const std::lock_guard held(lock_);
    link_desktop_result(handoff.id, outcome);
    move_up();
}

Handoffs::Handoff* Handoffs::find(std::string_view id) {
    const auto found = std::ranges::find(handoffs_, id, &Handoff::id);
    return found == handoffs_.end() ? nullptr : &*found;
}

// Its own; or after a reconnect that which it gave before, whose giver is gone.
Handoffs::Handoff* Handoffs::find_given(ConnectionId from, std::string_view their_id, std::string_view task) {
    Handoff* found = nullptr;
    for (Handoff& handoff : handoffs_) {
        if (handoff.their_id != their_id) continue;
        if (handoff.giver == from) return &handoff;
        if (!connections_.bridge_conn_linked(handoff.giver) && (task.empty() || handoff.task == task))
            found = &handoff;
    }
    return found;
}

std::string Handoffs::free_id(const std::string& their_id) {
    std::string id = their_id;
    for (int number = 2; find(id); ++number)
        id = fmt::format("{}~{}", their_id, number);
    return id;
}

void Handoffs::move_up() {
    const auto waits = [](const Handoff& handoff) { return !handoff.runs; };
    while (std::ranges::count(handoffs_, true, &Handoff::runs) < most_running) {
        const auto next = std::ranges::find_if(handoffs_, waits);
        if (next == handoffs_.end()) return;
        start(*next);
    }
    std::uint32_t position = 0;
    for (Handoff& waiting : handoffs_ | std::views::filter(waits)) {
        if (waiting.told_position == ++position) continue;
        waiting.told_position = position;
        tasks_.set_queue_position(waiting.id, position);
        tell_browser(waiting, "desktop_queued", {{"position", position}});
    }
}

void Handoffs::start(Handoff& handoff) {
    handoff.runs = true;
    tasks_.link_task_step(handoff.id, "plan", "Starting on the desktop");
    const bool started = services_.workers.run(
        [this, handoff, registration = std::make_shared<ActiveRun>(services_.runs, run_of(handoff.id))](
            std::stop_token stop) mutable { run(handoff, std::move(registration), std::move(stop)); });
    if (!started) link_desktop_result(handoff.id, fail("The desktop app isn't ready yet."));
}

bool Handoffs::withdraw(const Wanted& wanted, const char* why) {
    std::vector<std::string> withdrawn;
    for (const Handoff& handoff : handoffs_)
        if (!handoff.runs && wanted(handoff)) withdrawn.push_back(handoff.id);
    for (const std::string& id : withdrawn)
        link_desktop_result(id, fail(why));
    if (!withdrawn.empty()) move_up();
    return !withdrawn.empty();
}

void Handoffs::link_desktop_result(std::string id, const Result<std::string>& outcome) {
    tasks_.link_task_finish(id, outcome);
    tell_browser(*find(id), "desktop_result",
                 outcome ? Json{{"ok", true}, {"result", *outcome}}
                         : Json{{"ok", false}, {"error", outcome.error().sentence}});
    std::erase_if(handoffs_, [&](const Handoff& handoff) { return handoff.id == id; });
}

void Handoffs::tell_browser(const Handoff& handoff, std::string_view type, Json fields) {
    ConnectionId browser = handoff.giver;
    if (!connections_.bridge_conn_linked(browser)) {
        browser = connections_.current();
        const Handoff* namesake = find_given(browser, handoff.their_id);
        if (namesake && namesake->giver == browser) return; // it would take this for news of its own
    }
    fields["id"] = handoff.their_id;
    connections_.bridge_send(browser, type, std::move(fields));
}

} // namespace zizo
