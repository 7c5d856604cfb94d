#include "app/commands.h"
#include "link/zizo_files.h"
#include "workspace/files/file_changes.h"

namespace zizo {

LinkServices services_for_the_link(Services& services) {
    const auto run_task = [&](PeerTask task, std::stop_token stop) {
        return run_peer_task(services.run_services, std::move(task), services.screen->pointer(),
                             std::move(stop));
    };
    const auto listen_to_call = [&](std::string mode, std::stop_token stop) -> Result<> {
        TRY(services.meetings.meeting_start_session({.mode = std::move(mode)}, std::move(stop)));
        return {};
    };
    return {.workers = services.workers,
            .events = services.shell,
            .secrets = *services.secrets,
            .backend = services.backend,
            .history = services.history,
            .session = services.session,
            .usage_events = services.usage_events,
            .runs = services.runs,
            .files = services.run_files,
            .run_task = run_task,
            .reveal_in_explorer = [](const std::string& path) { return reveal_in_explorer(path); },
            .show_pilot_bar = [&] { services.pilot_bar.copilot_show_at_cursor(); },
            .listen_to_call = listen_to_call,
            .folder = app_data_dir(),
            .version = ZIZO_VERSION};
}

void add_link_commands(CommandTable& table, Services& services) {
    auto& bridge = services.bridge;
    auto& api = services.agent_api;
    table.add(
        "link",
        {
            command("bridge_status", Runs::at_once, {},
                    [&] {
                        const BridgeSnapshot now = bridge.connections.bridge_snapshot();
                        return Json{{"connected", now.connected}, {"port", now.port}};
                    }),
            command("link_info", Runs::in_order, {}, bridge, &Bridge::link_info),
            command("link_set_accept_tasks", Runs::in_order, {"accept"}, bridge,
                    &Bridge::link_set_accept_tasks),
            command("link_new_pair_code", Runs::in_order, {}, bridge, &Bridge::link_new_pair_code),
            command("link_tasks", Runs::at_once, {}, bridge.tasks, &LinkTasks::link_tasks),
            command("link_cancel_task", Runs::at_once, {"id"}, bridge, &Bridge::link_cancel_task),
            command("link_clear_finished", Runs::at_once, {}, bridge.tasks, &LinkTasks::link_clear_finished),
            command("zizo_file_save", Runs::on_workers, {"name", "b64", "dir"}, &zizo_file_save),
            command("agent_api_info", Runs::in_order, {}, api, &AgentApi::agent_api_info),
            command("agent_api_set", Runs::in_order, {"enabled", "allowDesktop"}, api,
                    &AgentApi::agent_api_set),
            command("agent_api_new_token", Runs::in_order, {}, api, &AgentApi::agent_api_new_token),
        });
}

} // namespace zizo
