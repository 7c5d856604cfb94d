#pragma once

#include "agent/safety/commands/command_line.h"

#include <string>
#include <string_view>

namespace zizo {

// Bash tells only how the last command of a line or a pipe has ended: `make | tail -3` and `make; ls` succeed
// whatever make says. What bash has to run, so that a line fails when the last one did that does more than
// look.
struct PipeJudge {
    std::string at_exit;             // empty: it has no such pipe
    std::string before_each_command; // empty: none is followed by others
};
PipeJudge judge_of_pipes(const ReadLine& line);

} // namespace zizo
