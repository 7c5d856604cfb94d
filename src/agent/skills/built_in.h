#pragma once

#include <string_view>
#include <vector>

namespace zizo {

// The texts of built_in/*.md, in the order in which they are listed.
std::vector<std::string_view> built_in_skill_files();

} // namespace zizo
