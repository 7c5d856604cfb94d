#pragma once

#include "agent/tool.h"

#include <filesystem>
#include <set>
#include <string>

namespace zizo {

// What the work of a call is about, to tell another try from the next piece: who has failed to convert one
// picture and then converts another has not made up for it.
class WorkSubject {
public:
    WorkSubject() = default; // of a call that nobody knows any more
    explicit WorkSubject(const ToolCall& call);

    bool shares_a_file_with(const WorkSubject& later) const;
    // The same is done there to other files, while one of these is left out.
    bool is_left_out_by(const WorkSubject& later) const;

private:
    bool has_as(const std::filesystem::path& file) const;

    std::set<std::string> programs_;        // or the tool
    std::set<std::filesystem::path> files_; // but for the scripts that it runs: these are the way
};

} // namespace zizo
