#include "platform/open_files.h"

#include <string>

namespace zizo {

std::vector<std::filesystem::path> open_files_of(std::uint32_t process) {
    std::vector<std::filesystem::path> files;
    std::error_code closed;
    const std::filesystem::directory_iterator all("/proc/" + std::to_string(process) + "/fd", closed);
    for (const std::filesystem::directory_entry& file : all)
        files.push_back(std::filesystem::read_symlink(file, closed));
    return files;
}

} // namespace zizo
