#pragma once

#include "platform/desktop_windows.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <stop_token>

namespace zizo {

bool is_file_manager(const DesktopWindow& window); // also a dialog of one

// Tells which folder a window of a file manager shows. From any thread; a file manager that hangs costs a
// second or two.
class FileManagers {
public:
    virtual ~FileManagers() = default;
    // None when it is no file manager's window, or it is not certain which folder is in front.
    virtual std::optional<std::filesystem::path> folder_in(WindowId window, std::stop_token stop = {}) = 0;
};

std::unique_ptr<FileManagers> desktop_file_managers(DesktopWindows& windows);

} // namespace zizo
