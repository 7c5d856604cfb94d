#pragma once

#include "agent/outcome.h"
#include "agent/tool.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// Counts what a run does, to be told in one line from time to time: "Edited 2 files, ran 1 command +10 -2".
class PhaseCounters {
public:
    void count(const ToolCall& call);
    void add(const ToolOutcome::ChangedLines& lines);
    std::optional<std::string> take_summary(); // and begin anew; none when nothing was done

private:
    std::map<CountedAs, std::uint64_t> counts_;
    std::set<std::string> edited_; // a file that is edited twice is one file
    std::optional<ToolOutcome::ChangedLines> lines_;
};

} // namespace zizo
