#pragma once

#include "base/record.h"

#include <filesystem>

namespace zizo {

// A file or folder that a call is about to change.
struct ChangedPath {
    enum class How {
        may_change, // a program is given it, and nobody can tell what it does with it
        created,    // it is not there yet
        changed,    // in part, or replaced by what a program makes
        rewritten,  // replaced by a text that the call itself holds
        moved,
        deleted,
    };
    std::filesystem::path path; // absolute; a link stays one
    How how;
    bool is_named = true; // by itself, not as one of those that a pattern or a search finds

    bool operator==(const ChangedPath&) const = default;
};
NAMES(ChangedPath::How, may_change, created, changed, rewritten, moved, deleted)

} // namespace zizo
