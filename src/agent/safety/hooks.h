#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/tool.h"

#include <string>
#include <string_view>

namespace zizo {

// What came of one run of a user's hook.
struct HookOutcome {
    enum class Kind {
        passed,
        blocked, // the hook ended with 2: the call must not happen
        failed,  // it could not start, took too long or ended with another code; the call happens
    };
    Kind kind = Kind::passed;
    std::string text{}; // what the hook printed, or what went wrong
};

bool hook_matches_tool(std::string_view pattern, std::string_view tool);
HookOutcome run_hook(const HookCfg& hook, const ToolCallContext& context, const ToolCall& call);

} // namespace zizo
