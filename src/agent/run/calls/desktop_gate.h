#pragma once

#include "agent/run/run_services.h"

namespace zizo {

// May the run act now? Waits until the screen is unlocked, no other run uses mouse and keyboard, and the user
// has let go of them: he pauses longer when he writes than when he looks on. Fails with the sentence for the
// model when one of these takes too long.
Result<InputLease::Hold> wait_for_input(const RunServices& services, const ToolCallContext& context,
                                        Milliseconds patience_with_user, const Failure& when_user_is_busy);

} // namespace zizo
