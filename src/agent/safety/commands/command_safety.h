#pragma once

#include "agent/origins.h"
#include "agent/safety/commands/command_line.h"

#include <functional>
#include <optional>
#include <string>

// What a command line would do to the machine, judged before it runs.
namespace zizo {

// "disk format" and the like: what no tool does by itself. None for all else.
std::optional<std::string_view> reason_to_refuse(const ReadLine& command);

struct CommandVerdict {
    enum class Decision { allow, ask, refuse };
    Decision decision = Decision::allow;
    std::string text{};   // ask: the reason, for the user; refuse: the answer, for the model,
    std::string advice{}; // with what it should do then
};

// Whether a command deletes or turns on no more than what the same task has made. Nobody is asked
// about that.
using UndoesOwnWork = std::function<bool(const PlainCommand&)>;

// The origins tell of what an earlier call has made a file.
CommandVerdict risky_command_reason(bool unrestricted, const ReadLine& command,
                                    const Origins& origins = Origins(),
                                    const UndoesOwnWork& undoes_own_work = {});

} // namespace zizo
