#include "app/commands.h"

namespace zizo {

void add_agent_commands(CommandTable& table, Services& services) {
    static constexpr std::string_view usual_run = "main";
    auto& runs = services.runs;
    const auto run_or_main = [](const std::optional<std::string>& source) {
        return source.value_or(std::string(usual_run));
    };
    table.add(
        "runs",
        {
            command("agent_active_runs", Runs::at_once, {}, runs, &RunRegistries::agent_active_runs),
            command("agent_cancel", Runs::at_once, {"source"},
                    [&, run_or_main](const std::optional<std::string>& source) {
                        runs.cancel_run(run_or_main(source));
                    }),
            command("agent_cancel_all", Runs::at_once, {}, runs, &RunRegistries::cancel_all_runs),
            command("agent_steer", Runs::at_once, {"source", "text"},
                    [&, run_or_main](const std::optional<std::string>& source, const std::string& text) {
                        return runs.agent_steer(run_or_main(source), text);
                    }),
        });
    table.add("safety", {
                            command("agent_confirm", Runs::at_once, {"requestId", "approved"},
                                    services.confirmations, &Confirmations::agent_confirm),
                            command("guard_get", Runs::in_order, {}, services.guard_settings,
                                    &GuardSettings::guard_get),
                            command("guard_set", Runs::in_order, {"config"}, services.guard_settings,
                                    &GuardSettings::guard_set),
                        });
}

} // namespace zizo
