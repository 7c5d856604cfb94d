#pragma once

#include <string_view>

namespace zizo {

// A message from the program, in which what came along (files, what lies on the screen, the project) stands
// before the user's own words.
struct Written {
    std::string_view words;      // may be empty
    std::string_view first_file; // its name; empty: none came along

    static Written in(std::string_view message);
};

} // namespace zizo
