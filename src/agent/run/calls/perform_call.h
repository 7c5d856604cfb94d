#pragma once

#include "agent/progress.h"
#include "agent/run/run_services.h"

#include <functional>

namespace zizo {

struct Performing {
    Milliseconds patience_with_user = 25s; // who has mouse and keyboard in hand
    std::string_view when_user_is_busy = "The user is actively using the mouse and keyboard right now, so "
                                         "this GUI action was NOT performed. Do "
                                         "the parts of the task that need no mouse or keyboard (files, "
                                         "commands, reading, web), then try this step "
                                         "again later - it goes through as soon as they pause. If nothing "
                                         "else can be done without the GUI, say "
                                         "what you did and what remains, and stop.";
    // Called when the mouse and the keyboard are this run's, before the tool uses them.
    std::function<void()> look_beforehand{};
    // Called with what came of the tool, while no other run can use the desktop yet: a picture taken now
    // shows only this call's doings.
    std::function<void(ToolOutcome&)> look_afterwards{};
};

// The one road on which a model's call reaches a tool, whoever the model is: guard, copy for undo, input
// lease, the tool itself, the user's hooks. Waits for the user where a question is due.
ToolOutcome perform_call(const RunServices& services, const ToolCallContext& context, const Tool& tool,
                         const Json& args, const Performing& how = {});

// What the feed is told before a call and after it.
AgentProgress call_begins(const ToolCallContext& context, const ToolCall& call);
AgentProgress call_ended(const ToolCallContext& context, const ToolCall& call, const ToolOutcome& outcome);

bool is_a_no(const ToolOutcome& outcome); // the user or a rule forbade it
// What was sent together with such a call was sent in hope of a yes, and none has come.
bool gives_no_permission(const ToolCall& call, const ToolOutcome& outcome);
// Whether it may do more than look.
bool changes_anything(const ToolCall& call);

// A command or a job that ran and ended badly is no failure of the tool, but one of the call.
bool has_call_failed(const ToolCall& call, const ToolOutcome& outcome);

} // namespace zizo
