#include "agent/tools/app_status.h"

#include "backend/session.h"

#include <fmt/format.h>

#include <set>

namespace zizo {

namespace {

struct HealthCheck {
    Milliseconds latency;
    std::optional<std::string> error;
};

HealthCheck check_backend(const AppParts& app, std::stop_token stop) {
    const auto start = app.clock.steady_now();
    const auto healthy = backend_health(app.backend, std::move(stop));
    const auto latency = std::chrono::duration_cast<Milliseconds>(app.clock.steady_now() - start);
    if (healthy) {
        app.connection.record_health_ok(app.backend.base_url(), latency);
        return {latency, std::nullopt};
    }
    // A run that was stopped says nothing about the link.
    if (healthy.error().kind != FailureKind::stopped)
        app.connection.record_failure(app.backend.base_url(), healthy.error().sentence);
    return {latency, healthy.error().sentence};
}

Json backend_report(const AppParts& app, const HealthCheck& check) {
    const ConnState link = app.connection.state();
    return {{"url", app.backend.base_url()},
            {"reachable", !check.error},
            {"latency_ms", check.latency.count()},
            {"error", to_json_value(check.error)},
            {"prompt_version", to_json_value(link.prompt_version)},
            {"last_ok", format_ago(link.last_ok_ms, app.clock)},
            {"last_error", to_json_value(link.last_error)},
            {"last_error_at", format_ago(link.last_error_ms, app.clock)},
            {"calls_ok", link.ok_total},
            {"calls_failed", link.fail_total}};
}

Json guard_report(const GuardConfig& guard) {
    return {{"mode", guard.mode},
            {"deny_rules", guard.deny.size()},
            {"allow_rules", guard.allow.size()},
            {"pre_hooks", guard.pre_tool.size()},
            {"post_hooks", guard.post_tool.size()}};
}

Json memory_report(const AgentMemory& memory, const UserSession& user) {
    const auto entries = memory.agent_memory_list(user.user_id());
    std::set<std::string_view> projects;
    for (const auto& entry : entries)
        if (entry.scope != AgentMemory::everywhere) projects.insert(entry.scope);
    return {{"entries", entries.size()}, {"projects", projects.size()}};
}

ToolOutcome app_status_report(const AppParts& app, const ToolCallContext& context) {
    const HealthCheck check = check_backend(app, context.stop);
    const bool signed_in = context.user.is_signed_in();
    std::vector<std::string> tips;
    if (check.error)
        tips.push_back(
            app.backend.is_on_this_machine()
                ? "The backend on this computer did not answer the health check: ask the user to start Zuze "
                  "Vuvurar again, which starts it. Model calls will keep retrying with backoff."
                : "The backend did not answer the health check: check the internet connection. Model calls "
                  "will keep retrying with backoff.");
    if (!signed_in)
        tips.push_back(
            "Not signed in: web_search, web_fetch and every model call need a session. Ask the user to "
            "sign in from the main window.");

    Json report = {{"app", {{"name", "Zuze Vuvurar"}, {"os", "linux"}, {"version", app.version}}},
                   {"backend", backend_report(app, check)},
                   {"session", {{"signed_in", signed_in}}},
                   {"mcp_servers_configured", app.backend.mcp_servers().size()},
                   {"guard", guard_report(app.guard_settings.load_guard_config())},
                   {"background_jobs_running", app.jobs.running_job_count()},
                   {"memory", memory_report(app.memory, context.user)}};
    if (app.browser_link) {
        const BrowserLinkStatus link = app.browser_link();
        report["browser_extension"] = browser_link_report(link, app.clock);
        for (std::string& tip : browser_link_tips(link, app.clock))
            tips.push_back(std::move(tip));
    }
    report["tips"] = tips;
    return {.text = fmt::format("backend {} ({} ms){}", check.error ? "UNREACHABLE" : "reachable",
                                check.latency.count(), signed_in ? "" : ", not signed in"),
            .data = std::move(report)};
}

} // namespace

void add_status_tool(ToolSet& tools, AppParts parts) {
    tools.add("app_status", [app = std::move(parts)](const ToolCallContext& context, const ToolArguments&) {
        return app_status_report(app, context);
    });
}

} // namespace zizo
