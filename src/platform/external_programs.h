#pragma once

#include "base/result.h"

#include <string>

namespace zizo {

// Opens an address or a file with the program that the user has chosen for it, which lives on without us.
// Takes a moment: not for the window thread.
Result<> open_externally(const std::string& address_or_path);

} // namespace zizo
