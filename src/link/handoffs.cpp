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
constexpr Milliseconds on_its_way = 10s; // what was sent, and perhaps not heard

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
    if (KeptResult* kept = find_kept(from, *id, *task)) { // it has been done
        kept->of.giver = from;
        tell_browser(kept->of, "desktop_accepted");
        return tell_result(*kept);
    }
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

void Handoffs::browser_has_left(ConnectionId browser) {
    const std::lock_guard held(lock_);
    forget_old_results();
    const std::set<ConnectionId> others = connections_.linked();
    const auto leaves = [&](Handoff& handoff) {
        if (handoff.giver == browser) handoff.strangers = others;
    };
    std::ranges::for_each(handoffs_, leaves);
    for (KeptResult& result : results_) {
        leaves(result.of);
        if (result.of.giver == browser) result.giver_told.reset();
    }
}

void Handoffs::browser_is_linked(ConnectionId browser) {
    const std::lock_guard held(lock_);
    forget_old_results();
    for (KeptResult& result : results_)
        if (!result.giver_told && !result.was_handed_on && may_be_giver(browser, result.of))
            tell_result(result);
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
    const auto outcome = services_.run_task(
        {run_of(handoff.id), handoff.user, handoff.prompt, std::move(registration)}, std::move(stop));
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
        if (may_be_giver(from, handoff) && (task.empty() || handoff.task == task)) found = &handoff;
    }
    return found;
}

bool Handoffs::may_be_giver(ConnectionId browser, const Handoff& handoff) const {
    return browser == handoff.giver ||
           (!connections_.bridge_conn_linked(handoff.giver) && !handoff.strangers.contains(browser));
}

Handoffs::KeptResult* Handoffs::find_kept(ConnectionId from, std::string_view their_id,
                                          std::string_view task) {
    forget_old_results();
    const auto found = std::ranges::find_if(results_, [&](const KeptResult& result) {
        return result.of.their_id == their_id && result.of.task == task && may_be_giver(from, result.of);
    });
    return found == results_.end() ? nullptr : &*found;
}

void Handoffs::forget_old_results() {
    constexpr Milliseconds kept_for = 30min;
    const Time now = services_.clock.steady_now();
    std::erase_if(results_, [&](const KeptResult& result) {
        return result.of.user.has_left() || now - result.ended >= kept_for ||
               (result.giver_told && now - *result.giver_told >= on_its_way);
    });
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
    KeptResult result{*find(id),
                      outcome ? Json{{"ok", true}, {"result", *outcome}}
                              : Json{{"ok", false}, {"error", outcome.error().sentence}},
                      services_.clock.steady_now()};
    std::erase_if(handoffs_, [&](const Handoff& handoff) { return handoff.id == id; });
    tell_result(result);
    // What was stopped is done only when it is handed over again.
    const bool was_done = result.of.runs && (outcome || outcome.error().kind != FailureKind::stopped);
    if (was_done) results_.push_back(std::move(result));
}

void Handoffs::tell_result(KeptResult& result) {
    const auto told = tell_browser(result.of, "desktop_result", result.fields);
    if (told == result.of.giver)
        result.giver_told = services_.clock.steady_now();
    else
        result.was_handed_on = told.has_value();
}

std::optional<ConnectionId> Handoffs::tell_browser(const Handoff& handoff, std::string_view type,
                                                   Json fields) {
    const auto browser = whom_it_concerns(handoff);
    if (!browser) return std::nullopt;
    fields["id"] = handoff.their_id;
    return connections_.bridge_send(*browser, type, std::move(fields)) ? browser : std::nullopt;
}

std::optional<ConnectionId> Handoffs::whom_it_concerns(const Handoff& handoff) {
    const auto linked = connections_.linked();
    if (linked.contains(handoff.giver)) return handoff.giver;
    const auto takes_it = [&](ConnectionId browser) {
        const Handoff* namesake = find_given(browser, handoff.their_id);
        const bool has_its_own = namesake && namesake->giver == browser; // and would take this for news of it
        return !has_its_own && may_be_giver(browser, handoff);
    };
    const ConnectionId current = connections_.current();
    if (linked.contains(current) && takes_it(current)) return current;
    const auto newest_first = linked | std::views::reverse;
    const auto other = std::ranges::find_if(newest_first, takes_it);
    return other == newest_first.end() ? std::nullopt : std::optional(*other);
}

} // namespace zizo
