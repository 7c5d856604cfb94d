#pragma once

#include "agent/run/run.h"

namespace zizo {

// Leaves those calls in a model's reply that it makes. Models that were never taught to call a tool write
// their calls into the text, and others quote such a text from a file, a page or their user. So a written one
// becomes a call only where the reply ends in it, the tool is offered, the model has called none properly in
// this run, and the text has not come from somewhere else. The first one that would change anything has to be
// written twice.
void settle_calls(Run& run, Json& reply);

} // namespace zizo
