#pragma once

#include "base/result.h"
#include "workspace/documents/plain_text.h"

#include <string>

// The plain text of documents, as a person or a model reads it.
namespace zizo {

Result<std::string> word_text(const std::string& path);
Result<std::string> presentation_text(const std::string& path);
Result<std::string> spreadsheet_text(const std::string& path);

} // namespace zizo
