#pragma once

#include <cstddef>
#include <string_view>

namespace zizo {

// What people take for one character, and pass by one arrow: an emoji with its colour, a flag.
std::size_t count_graphemes(std::string_view text);

} // namespace zizo
