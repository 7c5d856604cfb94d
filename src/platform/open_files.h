#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

namespace zizo {

// What a process has open, by the names that it has now: also sockets and devices.
std::vector<std::filesystem::path> open_files_of(std::uint32_t process);

} // namespace zizo
