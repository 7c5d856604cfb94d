#pragma once

#include "agent/run/run.h"

namespace zizo {

// The tool by which the model tells its plan and how far it is. Returns what the model gets back.
Json update_plan(Run& run, const Json& args);

void tell_plan(const Run& run); // to whoever watches, when there is one

// Where the run stands, for the model: it comes with the last result of each turn.
Json run_status(const Run& run);

} // namespace zizo
