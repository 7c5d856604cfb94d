#pragma once

#include "base/record.h"

#include <cstdint>
#include <string>
#include <vector>

namespace zizo {

// A file or folder that a text names by its whole path.
struct MentionedFile {
    std::string written, path; // "~/notes.md" and where that lies
    bool is_dir = false;
    bool is_own = false; // the user's, and not the system's
    std::uint64_t size = 0;

    FIELDS(MentionedFile, written, path, is_dir, is_own, size)
};

// Those that are there, of what may be paths, in their order.
std::vector<MentionedFile> fs_mentioned_files(const std::vector<std::string>& paths);

} // namespace zizo
