#pragma once

#include "agent/run/run_services.h"
#include "agent/tool.h"

#include <filesystem>
#include <optional>
#include <set>
#include <string>

namespace zizo {

// Stands around each call for what comes to lie where it acts by itself later, though nothing told so
// beforehand: an archive, a patch or a script had it with it. The user says whether it stays.
class LastingWatch {
public:
    LastingWatch(const RunServices& services, const ToolCallContext& context,
                 const ToolCall& call); // right before it
    void call_ended(ToolOutcome& outcome) const;

private:
    const RunServices& services_;
    const ToolCallContext& context_;
    const ToolCall& call_;
    const bool is_wanted_, was_asked_; // beforehand, as the call tells where it writes
    const std::set<std::filesystem::path> before_;
    const std::optional<std::string> settings_before_; // of safety
};

} // namespace zizo
