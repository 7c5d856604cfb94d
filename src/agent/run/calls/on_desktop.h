#pragma once

#include "agent/run/run_services.h"

#include <functional>

namespace zizo {

struct Performing {
    std::function<void()> begin{};         // called when nothing speaks against the call any more
    Milliseconds patience_with_user = 25s; // who has mouse and keyboard in hand
    std::string_view when_user_is_busy = "The user is actively using the mouse and keyboard right now, so "
                                         "this GUI action was NOT performed. Do "
                                         "the parts of the task that need no mouse or keyboard (files, "
                                         "commands, reading, web), then try this step "
                                         "again later - it goes through as soon as they pause. If nothing "
                                         "else can be done without the GUI, say "
                                         "what you did and what remains, and stop.";
    // Called when the mouse and the keyboard are this run's, before the tool uses them. Fails when it
    // shouldn't.
    std::function<Result<>()> look_beforehand{};
    // Called with what came of the tool, while no other run can use the desktop yet: a picture taken now
    // shows only this call's doings.
    std::function<void(ToolOutcome&)> look_afterwards{};
};

// Runs the tool, and keeps what the run knows of the desktop true. What acts there gets mouse and keyboard
// first.
ToolOutcome execute_on_desktop(const RunServices& services, const ToolCallContext& context, const Tool& tool,
                               const Json& args, const Performing& how);

} // namespace zizo
