#pragma once

#include "base/result.h"

#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// About Office documents. The question is "text" for the plain text, or "docx", "pptx" or "sheet" for a
// preview as JSON.
Result<std::string> answer(std::string_view question, const std::string& path,
                           const std::optional<std::string>& sheet = {});

} // namespace zizo
