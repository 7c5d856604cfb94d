#pragma once

#include "base/result.h"

#include <filesystem>
#include <stop_token>

// What the desktop's own tools do with a file. Both take a moment: not for the window thread.
namespace zizo {

// Where there is no trash it fails: nothing is ever deleted for good. A link goes itself, not its target.
Result<> move_to_trash(const std::filesystem::path& path);

// A folder is opened; a file is selected in its folder.
Result<> show_in_file_manager(const std::filesystem::path& path, std::stop_token stop = {});

} // namespace zizo
