#pragma once

#include "platform/desktop_windows.h"

#include <filesystem>
#include <optional>
#include <string>

namespace zizo {

// The title of an open window that shows changes in this file which nobody has saved yet: "*letter.txt -
// ...". A title that tells another folder means another file.
std::optional<std::string> window_with_changes_in(const std::filesystem::path& file, DesktopWindows& windows);

} // namespace zizo
