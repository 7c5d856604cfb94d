#pragma once

#include "base/text.h"

#include <string>
#include <string_view>

namespace zizo {

// These end with 1 to say that something is not there or not the same, which may be just what had to be
// shown.
inline bool answers_no_with_1(std::string_view program) {
    static constexpr std::string_view programs[] = {"grep",  "egrep", "fgrep", "zgrep", "rg",     "pgrep",
                                                    "pkill", "pidof", "lsof",  "fuser", "test",   "[",
                                                    "[[",    "diff",  "cmp",   "which", "command"};
    return is_one_of(program, programs);
}

// Bash tells only how the last command of a line or a pipe has ended: `make | tail -3` and `make; ls` succeed
// whatever make says. What bash has to run, so that a line fails when the last one did that does more than
// look.
struct PipeJudge {
    std::string at_exit;             // empty: it has no such pipe
    std::string before_each_command; // empty: none is followed by others
};
PipeJudge judge_of_pipes(std::string_view line);

} // namespace zizo
