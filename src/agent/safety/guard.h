#pragma once

#include "agent/safety/confirmations.h"
#include "agent/safety/guard_settings.h"
#include "agent/tools/tool.h"

namespace zizo {

// A refusal's sentence is what the model gets in place of the call's result.
using GuardVerdict = Result<>;

enum class ToolOrigin { built_in, mcp_server };

// Whoever executes tool calls for a model asks here before each one.
class Guard {
public:
    Guard(const GuardSettings& settings, Confirmations& confirmations)
        : settings_(settings), confirmations_(confirmations) {}

    // May wait for the user and for hooks.
    GuardVerdict guard_check_call(const ToolCallContext& context, const ToolCall& call, ToolOrigin origin);

private:
    const GuardSettings& settings_;
    Confirmations& confirmations_;
};

} // namespace zizo
