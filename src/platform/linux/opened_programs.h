#pragma once

#include "platform/desktop_windows.h"

#include <string>

namespace zizo {

// Every program that we open for the user carries a variable in its environment, which says when that was.
// What it starts inherits it.
inline constexpr const char* opened_variable = "ZIZO_OPENED";
std::string opened_now();

} // namespace zizo
