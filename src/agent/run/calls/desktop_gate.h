#pragma once

#include "agent/run/run_services.h"

#include <stop_token>
#include <string_view>

namespace zizo {

// Before an action on the desktop: waits until no other run uses mouse and keyboard, and then until the user
// has let go of them: he pauses longer when he writes than when he looks on. Fails with the sentence for the
// model when either takes too long.
Result<InputLease::Hold> wait_for_input(const RunServices& services, const ToolCallContext& context,
                                        Milliseconds patience_with_user, std::string_view when_user_is_busy);

} // namespace zizo
