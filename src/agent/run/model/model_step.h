#pragma once

#include "agent/run/run.h"

#include <cstdint>
#include <optional>

namespace zizo {

// The model's next turn in the run's conversation. Waits and asks again when the model is busy or out of
// reach; shortens the conversation when it has grown too large.
Result<Json> agent_step_with_retry(Run& run, Thinking thinking);

} // namespace zizo
