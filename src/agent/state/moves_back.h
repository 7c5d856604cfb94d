#pragma once

#include "base/result.h"

#include <filesystem>
#include <vector>

namespace zizo {

struct MoveBack {
    std::filesystem::path now, then;
};

// Each as far as it can be done, with its result in the same order. They may lie in each other's way, as
// after two files have changed their names, or within each other.
std::vector<Result<>> move_all_back(const std::vector<MoveBack>& moves);

} // namespace zizo
