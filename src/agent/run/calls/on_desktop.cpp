#include "agent/run/calls/on_desktop.h"

#include "agent/run/calls/desktop_gate.h"
#include "desktop/agent_window.h"

#include <optional>
#include <utility>

namespace zizo {

ToolOutcome execute_on_desktop(const RunServices& services, const ToolCallContext& context, const Tool& tool,
                               const Json& args, const Performing& how) {
    DesktopState& desktop = context.desktop;
    AgentWindow window(services.windows, desktop);
    const auto see_who_acted = [&] {
        desktop.others_acted = services.input.have_others_acted(context.run_id);
        // In whole milliseconds: "never" doesn't fit into a finer unit.
        desktop.user_acted =
            services.notice.since_user_acted() <
            std::chrono::floor<Milliseconds>(system_clock().steady_now() - desktop.looked_at);
    };
    see_who_acted();
    const auto looked_at = [&](ToolOutcome outcome, bool has_acted = false) {
        if (how.look_afterwards) how.look_afterwards(outcome);
        if (has_acted)
            window.follow();
        else if (outcome.image || tool.record.needs_windows)
            window.look_around();
        if (outcome.image) desktop.pictured_windows = desktop.windows;
        return outcome;
    };
    if (tool.record.effect != Effect::desktop) {
        ToolOutcome outcome = tool.execute_tool(context, args);
        see_who_acted(); // it may have waited
        return looked_at(std::move(outcome));
    }

    std::optional<InputLease::Hold> input;
    const auto take_input = [&]() -> Result<> {
        input.emplace(TRY(wait_for_input(services, context.run_id, how.patience_with_user,
                                         how.when_user_is_busy, context.stop)));
        see_who_acted();
        return {};
    };
    if (const auto taken = take_input(); !taken) return looked_at(tool_error(taken.error()));
    if (how.look_beforehand) how.look_beforehand();
    const auto as_before =
        std::exchange(desktop.without_input, [&](const DesktopState::Ask& ask) -> Result<> {
            input.reset();
            TRY(ask());
            return take_input();
        });
    ToolOutcome outcome = tool.execute_tool(context, args);
    desktop.without_input = as_before;
    const bool has_acted = !outcome.failed();
    return looked_at(std::move(outcome), has_acted);
}

} // namespace zizo
