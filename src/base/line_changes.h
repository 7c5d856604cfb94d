#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace zizo {

struct ComparedLine {
    enum class Kind : std::uint8_t { kept, removed, added };
    Kind kind;
    std::string_view text; // of one of the two texts
};

// How one text becomes the other, with as few changed lines as it takes. None: they are too long to compare.
std::optional<std::vector<ComparedLine>> compare_lines(std::string_view before, std::string_view after);

} // namespace zizo
