#pragma once

#include "agent/run/run_services.h"

#include <functional>

// Nobody can tell beforehand all that a call does. Each of these looks right before it, and what it gives
// looks again when the call has ended: it notes for the task what has happened, and tells the model in its
// result.
namespace zizo {

using LookAgain = std::function<void(ToolOutcome&)>;

// What strangers have sent with it: files, and words.
LookAgain watch_arrivals(const ToolCallContext& context, const ToolCall& call);

// The repositories in which it may do something. What is different then it has done, whichever program or
// script it was: begun something, put work aside, committed.
LookAgain watch_repositories(const RunServices& services, const ToolCallContext& context,
                             const ToolCall& call);

// What comes to lie where it acts by itself later, though nothing told so: an archive, a patch or a script
// had it with it. The user says whether it stays.
LookAgain watch_lasting_places(const RunServices& services, const ToolCallContext& context,
                               const ToolCall& call);

} // namespace zizo
