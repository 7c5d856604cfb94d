#pragma once

#include <set>
#include <string>
#include <string_view>

namespace zizo {

// What our pages may ask of the window shell itself, "plugin:window|hide": every page the same. All else is
// refused.
const std::set<std::string, std::less<>>& granted_commands();
bool is_granted(std::string_view shell_command);

} // namespace zizo
