#pragma once

#include <fmt/format.h>

#include <cstdlib>
#include <string_view>

namespace zizo {

// Makes a find of the input.
inline void require(bool holds, std::string_view what) {
    if (holds) return;
    fmt::print(stderr, "It does not hold that {}.\n", what);
    std::abort();
}

} // namespace zizo
