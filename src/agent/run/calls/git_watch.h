#pragma once

#include "agent/run/run_services.h"
#include "workspace/git/repository_state.h"

#include <filesystem>
#include <map>

namespace zizo {

// Looks at the repositories in which a call may do something, before it and after it. What is different then
// it has done, whichever program or script it was: begun something, put work aside, committed.
class GitWatch {
public:
    GitWatch(const RunServices& services, const ToolCallContext& context,
             const ToolCall& call); // right before it
    void call_ended(ToolOutcome& outcome) const;

private:
    void bring_stashed_back(const std::filesystem::path& repository, const RepositoryState& before,
                            Json& result) const;
    std::vector<std::string> others_work_committed(const std::filesystem::path& repository,
                                                   const RepositoryState& before) const;

    const RunServices& services_;
    const ToolCallContext& context_;
    const ToolCall& call_;
    const bool goes_on_; // behind the end of the call
    std::map<std::filesystem::path, RepositoryState> before_;
};

} // namespace zizo
