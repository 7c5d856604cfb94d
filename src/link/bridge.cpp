#include "link/bridge.h"

#include "backend/account_data.h"
#include "base/log.h"
#include "base/text.h"

#include <ranges>

namespace zizo {

namespace {

// What a browser sends because its user does something: that browser is the current one from then on.
constexpr std::string_view deeds[] = {"auth_offer",   "reveal_path",    "desktop_task",  "open_copilot",
                                      "auth_request", "status_request", "desktop_cancel"};

Json outcome_of(const Json& request, const Result<>& outcome) {
    return {{"id", text_member(request, "id").value_or("")},
            {"ok", outcome.has_value()},
            {"error", outcome ? Json() : Json(outcome.error().sentence)}};
}

Json page_context(const Json& frame) {
    Json context;
    for (const auto& [key, most] :
         {std::pair{"url", 2000}, {"title", 300}, {"text", 12'000}, {"selection", 4000}})
        context[key] = first_characters(text_member(frame, key).value_or(""), most);
    return context;
}

} // namespace

Bridge::Bridge(const LinkServices& services) : services(services) {
    services.runs.connect(
        {.cancel = [this](std::string_view run) { delegations.cancel_tasks_of(run); },
         .steer = [this](std::string_view run,
                         std::string_view text) { return delegations.steer_tasks_of(run, text); }});
    services.events.listen("agent-progress",
                           [this](std::string_view payload) { handoffs.link_forward_progress(payload); });
}

ConnectionId Bridge::connect(BridgeLine line) {
    const ConnectionId id = connections.add(std::move(line));
    memory.record_connection();
    bridge_emit_status();
    return id;
}

void Bridge::disconnect(ConnectionId id) {
    const bool was_the_last = connections.remove(id);
    delegations.give_up_tasks_of(id);
    handoffs.browser_has_left(id);
    if (was_the_last) handoffs.give_up_all();
    memory.record_disconnection();
    bridge_emit_status();
}

void Bridge::bridge_dispatch(ConnectionId from, std::string text) {
    Json frame = parse_json(text).value_or(Json());
    std::string().swap(text); // a file may be in it, and that is not kept twice
    const std::string type = text_member(frame, "type").value_or("");
    if (is_one_of(type, deeds)) connections.make_current(from);

    if (type == "ping") return connections.reply(from, "pong");
    if (type == "hello") return greet(from, frame);
    if (type == "link_proof") return judge_proof(from, frame);
    // These tell a stranger that he is one.
    if (type == "desktop_task") return handoffs.link_desktop_task(from, frame);
    if (type == "open_copilot") return open_copilot(from, frame);
    if (type == "reveal_path") return reveal_path(from, frame);
    if (connections.bridge_conn_linked(from)) dispatch_for_linked(from, type, std::move(frame));
}

void Bridge::dispatch_for_linked(ConnectionId from, std::string_view type, Json frame) {
    if (type == "desktop_cancel") return handoffs.link_desktop_cancel(from, frame);
    if (type == "status_request") return handoffs.link_status_reply(from, frame);
    if (type == "result") return delegations.take_result(from, std::move(frame));
    if (type == "progress") return delegations.take_progress(from, frame);
    if (type == "status") return delegations.link_browser_status(from, frame);
    if (type == "auth_request") return auth_sync.auth_sync_spawn_offer(from);
    if (const auto code = text_member(frame, "code"); code && type == "auth_offer")
        auth_sync.auth_sync_redeem(*code);
}

// ---- Linking

void Bridge::greet(ConnectionId from, const Json& frame) {
    const std::lock_guard held(pairing_);
    const bool paired = settings.is_pair_code(text_member(frame, "pairCode").value_or(""));
    if (paired) connections.trust(from); // before it is told: a large frame may follow at once
    connections.reply(from, "hello_ack",
                      {{"desktop", "vedid-av"},
                       {"version", services.version},
                       {"protocol", 3},
                       {"paired", paired},
                       {"acceptsTasks", settings.link_accepts_tasks()},
                       {"challenge", connections.challenge(from)}});
    if (paired)
        bridge_mark_linked(from, "code");
    else
        bridge_emit_status();
}

// One at a time: each is a request to the backend.
void Bridge::judge_proof(ConnectionId from, const Json& frame) {
    if (!connections.begin_proof(from)) return;
    services.workers.run([this, from, exp = integer_member(frame, "exp").value_or(0),
                          proof = text_member(frame, "proof").value_or("")](std::stop_token stop) {
        bridge_link_verify(from, exp, proof, std::move(stop));
    });
}

void Bridge::bridge_link_verify(ConnectionId from, std::int64_t exp, const std::string& proof,
                                std::stop_token stop) {
    const std::string challenge = connections.challenge(from);
    if (challenge.empty()) return; // it has left
    const Result<bool> verified =
        proof.empty() ? fail("no proof")
                      : backend_link_verify(services.backend.present_user(), challenge, exp, proof, stop);
    const std::string_view reason = verified                         ? (*verified ? "" : "different_account")
                                    : services.backend.has_account() ? "unverified"
                                                                     : "desktop_signed_out";
    if (reason.empty())
        bridge_mark_linked(from, "account");
    else
        memory.record_link_refusal(reason);
    connections.end_proof(from);
    connections.reply(
        from, "link_result",
        {{"ok", reason.empty()}, {"reason", reason}, {"acceptsTasks", settings.link_accepts_tasks()}});
}

void Bridge::bridge_mark_linked(ConnectionId id, std::string_view via) {
    if (!connections.link(id, via)) return;
    memory.record_link(via);
    bridge_emit_status();
    handoffs.browser_is_linked(id);
    auth_sync.auth_sync_request_signin(id);
    services.usage_events.analytics_queue_event(
        "desktop_link", {{"via", via}, {"browsers", connections.bridge_snapshot().browsers}});
}

void Bridge::bridge_emit_status() {
    const std::lock_guard held(emitting_);
    services.events.emit("bridge-status", connections.bridge_snapshot());
}

// ---- What the browser may have shown on the desktop

void Bridge::open_copilot(ConnectionId from, const Json& frame) {
    if (!connections.bridge_conn_linked(from))
        return connections.reply(from, "copilot_opened",
                                 outcome_of(frame, fail("The extension isn't paired with Zuze Vuvurar.")));
    if (bool_member(frame, "listen") == true)
        services.workers.run(
            [this, is_interview = bool_member(frame, "interview") == true](std::stop_token stop) {
                const auto started =
                    services.listen_to_call(is_interview ? "interview" : "meeting", std::move(stop));
                if (!started)
                    log("bridge", "Plenk hand-off could not start Pilot: " + started.error().sentence);
            });
    services.show_pilot_bar();
    services.events.emit_to("copilot", "copilot-context", page_context(frame));
    connections.reply(from, "copilot_opened", outcome_of(frame, {}));
}

void Bridge::reveal_path(ConnectionId from, const Json& frame) {
    const Result<> shown = connections.bridge_conn_linked(from)
                               ? services.reveal_in_explorer(text_member(frame, "path").value_or(""))
                               : fail("This browser isn't paired with Zuze Vuvurar.");
    connections.reply(from, "reveal_result", outcome_of(frame, shown));
}

// ---- For the user and the agent

void Bridge::user_changes(const std::string& user) {
    const std::lock_guard held(pairing_);
    const std::string last = std::exchange(user_, user);
    if (last == user) return;
    if (!last.empty()) unlink_all("account"); // at the start they are his own
    if (!user.empty()) connections.hang_up_strangers();
    bridge_emit_status();
}

void Bridge::unlink_all(std::string_view via) {
    for (const ConnectionId id : connections.linked_via(via)) {
        connections.unlink(id);
        delegations.give_up_tasks_of(id);
        handoffs.give_up_tasks_of(id);
    }
}

LinkInfo Bridge::link_info() {
    const LinkConfig config = settings.link_config_load();
    const BridgeSnapshot now = connections.bridge_snapshot();
    return {now.connected,       now.linked, now.port,    config.pair_code,
            config.accept_tasks, now.via,    now.browsers};
}

LinkInfo Bridge::link_set_accept_tasks(bool accept) {
    settings.change([&](LinkConfig& config) { config.accept_tasks = accept; });
    if (accept) return link_info();
    const auto all = tasks.link_tasks();
    for (const LinkTask& task : all | std::views::reverse) // or the next one would start first
        if (task.direction == LinkDirection::from_browser) handoffs.cancel(task.id);
    return link_info();
}

LinkInfo Bridge::link_new_pair_code() {
    const std::lock_guard held(pairing_);
    unlink_all("code");
    settings.change([](LinkConfig& config) { config.pair_code = new_pair_code(); });
    return link_info();
}

void Bridge::link_cancel_task(const std::string& id) {
    const auto task = tasks.find(id);
    if (!task) return;
    if (task->direction == LinkDirection::from_browser) return void(handoffs.cancel(id));
    delegations.bridge_cancel_browser_task(id);
    delegations.bridge_fail_delegation(id, {"cancelled", FailureKind::stopped});
}

BrowserLinkStatus Bridge::status() const {
    const BridgeSnapshot now = connections.bridge_snapshot();
    const BridgeHistory history = memory.state();
    return {.browsers = now.browsers,
            .paired_browsers = now.linked_browsers,
            .connected = now.connected,
            .paired = now.linked,
            .linked_via = now.via,
            .port = now.port,
            .tasks_in_flight = delegations.tasks_running(),
            .times_connected = history.connects_total,
            .last_connected_ms = history.last_connected_ms,
            .last_disconnected_ms = history.last_disconnected_ms,
            .last_paired_ms = history.last_paired_ms,
            .paired_via = history.paired_via,
            .last_link_refusal = history.last_link_failure,
            .tasks_done = history.tasks_ok,
            .tasks_failed = history.tasks_failed,
            .tasks_timed_out = history.tasks_timed_out,
            .failure_streak = history.consecutive_task_failures,
            .last_task_seconds = history.last_task_secs,
            .last_task_error = history.last_task_error,
            .last_task_error_ms = history.last_task_error_ms};
}

} // namespace zizo
