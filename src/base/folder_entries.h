#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <vector>

namespace zizo {

// What lies in a folder, or below it too, in no order. Of one that can't be read, it is what could be.
std::vector<std::filesystem::directory_entry> entries_in(const std::filesystem::path& folder,
                                                         std::size_t most = SIZE_MAX);
std::vector<std::filesystem::directory_entry> entries_below(const std::filesystem::path& folder,
                                                            std::size_t most = SIZE_MAX);

} // namespace zizo
