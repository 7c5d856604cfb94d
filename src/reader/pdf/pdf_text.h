#pragma once

#include "base/result.h"

#include <string>

namespace zizo {

// At most 200,000 bytes, and then a line that says that there is more.
Result<std::string> pdf_text(const std::string& path);

} // namespace zizo
