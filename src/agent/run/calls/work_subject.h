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

    bool lacks_its_files() const { return pieces_.empty() && !files_.empty(); } // which were never there
    bool shares_a_file_with(const WorkSubject& later) const;
    // The same is done there to other files, while one of these is left out.
    bool is_left_out_by(const WorkSubject& later) const;
    bool is_there_by_now() const;                         // what it was to make
    bool is_another_than(const WorkSubject& later) const; // as far as both tell what they are about

private:
    using Files = std::set<std::filesystem::path>;
    bool has_as(const std::filesystem::path& file) const;

    std::set<std::string> programs_; // or the tool
    Files files_;                    // but for the scripts that it runs: these are the way
    // Of these, what can be left out. Who has guessed the name of a file has only to find the right one.
    Files pieces_;
    bool makes_pieces_ = false;
};

} // namespace zizo
