#pragma once

#include "platform/desktop_windows.h"
#include "platform/file_managers.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace zizo {

struct ListedEntry {
    std::string name;
    bool is_dir = false; // a link to a folder is none
};

// What a model is told of the folder that the user points at.
struct FolderContext {
    std::string path;
    std::vector<ListedEntry> entries;  // the first 80 by name; folders first
    std::vector<std::string> detected; // "Rust project", or else ".txt × 3"
    std::uint64_t total = 0;           // how many entries the folder has
};

// None when the window is no file manager's, or it does not tell its folder.
std::optional<FolderContext> folder_shown_in(WindowId window, FileManagers& file_managers,
                                             std::stop_token stop = {});
FolderContext read_folder_context(const std::filesystem::path& folder);
std::string folder_context_block(const FolderContext& folder);

} // namespace zizo
