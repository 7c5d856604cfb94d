#pragma once

#include "agent/run/run_services.h"
#include "desktop/agent_window.h"

#include <functional>
#include <optional>

namespace zizo {

struct Performing {
    std::function<void()> begin{};         // called when nothing speaks against the call any more
    Milliseconds patience_with_user = 25s; // who has mouse and keyboard in hand
    Failure when_user_is_busy =
        fail("The user is actively using the mouse and keyboard right now, so this GUI action was NOT "
             "performed.",
             "Do the parts of the task that need no mouse or keyboard (files, commands, reading, web), then "
             "try this step again later - it goes through as soon as they pause. If nothing else can be done "
             "without the GUI, say what you did and what remains, and stop.")
            .error();
    // Called when the mouse and the keyboard are this run's, before the tool uses them. Fails when it
    // shouldn't.
    std::function<Result<>()> look_beforehand{};
    // Called with what came of the tool, while no other run can use the desktop yet: a picture taken now
    // shows only this call's doings.
    std::function<void(ToolOutcome&)> look_afterwards{};
};

// A call's turn at the desktop that the user and all runs share. What acts there gets mouse and keyboard
// first.
class DesktopTurn : public InputTurn {
public:
    DesktopTurn(const RunServices& services, const ToolCallContext& context, const Performing& how)
        : services_(services), context_(context), how_(how) {}

    // Runs the tool, and keeps what the run knows of the desktop true.
    ToolOutcome carry_out(const Tool& tool, const ToolCallContext& context, const Json& args);

    Result<> without_input(const Act& ask) override;
    Result<> with_input(const Act& act) override;

private:
    Result<> take_input();
    void see_who_acted();
    ToolOutcome act(const Tool& tool, const ToolCallContext& context, const Json& args);
    ToolOutcome act_until_user_does(const Tool& tool, ToolCallContext context, const Json& args);
    void look_around(const Tool& tool, ToolOutcome& outcome);

    const RunServices& services_;
    const ToolCallContext& context_;
    const Performing& how_;
    DesktopState& desktop_ = context_.desktop;
    AgentWindow window_{services_.windows, desktop_};
    std::optional<InputLease::Hold> input_;
    std::stop_source stop_; // by the user's keys, and with the run
};

} // namespace zizo
