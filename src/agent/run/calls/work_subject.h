#pragma once

#include "agent/tool.h"

#include <filesystem>
#include <set>

namespace zizo {

// The files that the work of a call is about, to tell another try from the next piece: who has failed to
// convert one picture and then converts another has not made up for it.
class WorkSubject {
public:
    WorkSubject() = default; // of a call that nobody knows any more
    explicit WorkSubject(const ToolCall& call);

    bool has_only_guessed() const { return has_only_guessed_; } // none of its files was ever there
    bool is_there_by_now() const;                               // what it was to make
    bool shares_a_file_with(const WorkSubject& later) const;
    bool is_another_than(const WorkSubject& later) const; // as far as both tell what they are about

private:
    std::set<std::filesystem::path> files_; // but for the scripts that it runs: these are the way
    bool makes_them_ = false, has_only_guessed_ = false;
};

} // namespace zizo
