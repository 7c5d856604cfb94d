#pragma once

#include "agent/tools/outcome.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// Counts what a run does, to be told in one line from time to time: "Edited 2 files, ran 1 command +10 -2".
class PhaseCounters {
public:
    void count(std::string_view tool);
    void add(const ToolOutcome::ChangedLines& lines);
    std::optional<std::string> take_summary(); // and begin anew; none when nothing was done

private:
    std::uint64_t edited_ = 0, explored_ = 0, searches_ = 0, commands_ = 0, other_ = 0;
    std::optional<ToolOutcome::ChangedLines> lines_;
};

} // namespace zizo
