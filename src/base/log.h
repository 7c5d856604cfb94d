#pragma once

#include <string_view>

namespace zizo {

// One line on the standard error stream: log("prefs", "...") writes "[prefs] ...". Never a secret.
void log(std::string_view area, std::string_view line);

} // namespace zizo
