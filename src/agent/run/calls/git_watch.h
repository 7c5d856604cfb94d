#pragma once

#include "agent/tool.h"
#include "workspace/git/repository_state.h"

#include <filesystem>
#include <map>

namespace zizo {

// Stands around each call and notes for the task what it begins in git and doesn't end, whichever program or
// script does it.
class GitWatch {
public:
    GitWatch(const ToolCallContext& context, const ToolCall& call,
             const std::filesystem::path& folder); // where it runs; right before it
    void call_ended(ToolOutcome& outcome) const;

private:
    const ToolCallContext& context_;
    const bool goes_on_; // behind the end of the call
    std::map<std::filesystem::path, RepositoryState> before_;
};

} // namespace zizo
