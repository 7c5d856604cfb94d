#pragma once

#include "agent/run/run_services.h"

#include <filesystem>
#include <string>
#include <vector>

namespace zizo {

// `git add -A && git commit` also takes what the user was at when the task began. The model hears of it while
// it can still mend that.
class CommitWatch {
public:
    CommitWatch(const RunServices& services, const ToolCallContext& context, const ToolCall& call,
                const std::filesystem::path& folder); // where it runs; right before it
    void call_ended(ToolOutcome& outcome) const;

private:
    std::string newest_commit() const;
    bool is_of_a_task(const std::filesystem::path& file, const std::vector<std::string>& changed) const;

    const RunServices& services_;
    const std::string& task_;
    std::filesystem::path repository_;
    std::string before_;
};

} // namespace zizo
