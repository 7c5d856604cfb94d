#pragma once

#include "agent/safety/commands/command_line.h"
#include "base/descriptor.h"
#include "base/process.h"

#include <string>
#include <vector>

namespace zizo {

// Bash gives the exit code of a line's last command alone: `make | tail -3` and `make; ls` succeed whatever
// make says. So it also tells how the last part has ended that does more than look, and the line fails with
// that.
class ExitCodes {
public:
    ExitCodes() = default;                    // nobody asks for them
    explicit ExitCodes(const ReadLine& line); // which lives longer
    void have_told_by(ProcessSpec& bash) const;

    struct Verdict {
        int exit_code;
        std::string remark{}; // for the model, where another command than the last has failed
        bool found_nothing =
            false; // it is 1, since something isn't there or not the same, and no work has failed
    };
    Verdict judge(int exit_code, std::string_view error = {}) const; // of bash, when it has ended

private:
    bool has_failed(const ShellCommand* command, int exit_code, std::string_view error) const;
    bool has_found_nothing(std::string_view last_command, std::string_view error) const;

    const ReadLine* line_ = nullptr;
    bool had_nothing_to_take_ = false;      // for `cp`, `mv` and `rm`, so these have failed
    std::vector<const ShellCommand*> part_; // whose ends count; null: a group that only looks
    std::string sign_;                      // how many ends it has, and for a single command its program
    Descriptor told_, tells_;
};

} // namespace zizo
