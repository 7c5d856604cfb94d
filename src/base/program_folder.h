#pragma once

#include <filesystem>

namespace zizo {

// Where this program lay when it was first asked. An update moves the running program away, and puts the new
// one there.
inline const std::filesystem::path& program_folder() {
    static const std::filesystem::path folder = [] {
        std::error_code unknown;
        return std::filesystem::read_symlink("/proc/self/exe", unknown).parent_path();
    }();
    return folder;
}

} // namespace zizo
