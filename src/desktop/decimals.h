#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// A spreadsheet takes "3.5" for a text where decimals are written as "3,5", and sums go wrong. What the model
// has to know of a text that it enters there, cell by cell; none: every number among them is written as the
// desktop's language wants.
std::optional<std::string> note_on_decimals(std::string_view text);

} // namespace zizo
