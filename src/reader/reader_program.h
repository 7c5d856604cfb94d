#pragma once

#include "base/result.h"

#include <optional>
#include <string>
#include <string_view>

// What the programs have in common that read one document and end. Each holds only the libraries that it
// uses: loading them takes longer than most documents.
namespace zizo {

using ReadDocument = Result<std::string>(std::string_view question, const std::string& path,
                                         const std::optional<std::string>& sheet);

// Writes the answer, or the sentence that says why there is none, and then ends with 1. Any other end means
// that the document was too much for it.
int run_reader(int count, char** arguments, ReadDocument read);

} // namespace zizo
