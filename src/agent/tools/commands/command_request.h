#pragma once

#include "agent/safety/commands/ended_programs.h"
#include "agent/safety/guard_settings.h"
#include "agent/shell.h"
#include "agent/tool.h"
#include "agent/tools/commands/exit_codes.h"

namespace zizo {

// What `run_command` and `job_start` are asked to run. Fails with the sentence for the model, also when the
// command would destroy something that no tool may destroy.
struct CommandRequest {
    std::shared_ptr<const ReadLine> line;
    ShellKind shell;
    Environment environment{}; // besides the usual
    ExitCodes exit_codes{};

    ProcessSpec process() const;
};
Result<CommandRequest> read_command_request(const ToolCallContext& context, const ToolArguments& arguments,
                                            const GuardConfig& config);

} // namespace zizo
