#pragma once

#include "base/files.h"

#include <sys/types.h>

// What files.h is made of.
namespace zizo {

inline constexpr std::string_view unfinished_mark =
    ".zizo-"; // in front of a file that is still being written

Result<> write_all(int file, std::string_view content);
Result<> create_missing_folders(const fs::path& folder, mode_t mode);
// Where the content really lies. A link whose target is gone names the file to be created.
Result<fs::path> follow_links(fs::path path);

} // namespace zizo
