#pragma once

#include <cstddef>
#include <string_view>

namespace zizo {

// What our pages may ask of the window shell itself, "plugin:window|hide": every page the same. All else is
// refused.
bool is_granted(std::string_view shell_command);
std::size_t granted_command_count();

} // namespace zizo
