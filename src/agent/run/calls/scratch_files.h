#pragma once

#include "agent/tool.h"

#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace zizo {

// What a run has put into its private scratch folder. A relative path leads there, and the user doesn't look
// there for what he has asked for.
class ScratchFiles {
public:
    void call_begins(const ToolCall& call);
    void call_succeeded(const ToolCall& call);
    // Those that still lie there, but for the scripts and their data that a command has used.
    std::vector<std::string> left() const;

private:
    using Times = std::map<std::filesystem::path, std::filesystem::file_time_type>;
    static Times times_there();

    Times before_;
    std::set<std::filesystem::path> written_;
};

bool writes_into_scratch(const ToolCall& call); // a file that the call names

} // namespace zizo
