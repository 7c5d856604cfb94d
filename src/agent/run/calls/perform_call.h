#pragma once

#include "agent/progress.h"
#include "agent/run/calls/on_desktop.h"
#include "agent/run/run_services.h"

namespace zizo {

// The one road on which a model's call reaches a tool, whoever the model is: guard, copy for undo, input
// lease, the tool itself, the user's hooks. Waits for the user where a question is due.
ToolOutcome perform_call(const RunServices& services, const ToolCallContext& context, const Tool& tool,
                         const ToolCall& call, const Performing& how = {});
ToolOutcome perform_call(const RunServices& services, const ToolCallContext& context, const Tool& tool,
                         const Json& args, const Performing& how = {});

// What the feed is told before a call and after it.
AgentProgress call_begins(const ToolCallContext& context, const ToolCall& call);
AgentProgress call_ended(const ToolCallContext& context, const ToolCall& call, const ToolOutcome& outcome);

bool is_a_no(const ToolOutcome& outcome); // the user or a rule forbade it
// What was sent together with such a call was sent in hope of a yes, and none has come.
bool gives_no_permission(const ToolCall& call, const ToolOutcome& outcome);
bool goes_on(const ToolCall& call); // what it starts, behind its own end

// A command or a job that ran and ended badly is no failure of the tool, but one of the call.
bool has_call_failed(const ToolCall& call, const ToolOutcome& outcome);

} // namespace zizo
