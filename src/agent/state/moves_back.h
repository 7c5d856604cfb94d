#pragma once

#include "base/result.h"

#include <filesystem>
#include <stop_token>
#include <vector>

namespace zizo {

struct MoveBack {
    std::filesystem::path now, then;
};

// Each as far as it can be done, with its result in the same order. They may lie in each other's way, as
// after two files have changed their names, or within each other. A stop ends what has to be copied to
// another disk, and leaves it where it is.
std::vector<Result<>> move_all_back(const std::vector<MoveBack>& moves, std::stop_token stop = {});

// Also of what isn't there yet: the folders on the way tell it.
bool lie_on_same_disk(const std::filesystem::path& path, const std::filesystem::path& other);

} // namespace zizo
