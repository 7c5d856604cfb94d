#pragma once

#include "platform/accessibility.h"

#include <cstdint>
#include <optional>
#include <span>
#include <stop_token>

namespace zizo {

struct CellPlace {
    std::int32_t row = 0, column = 0; // from 0
};

// The first of these cells of a spreadsheet that holds anything, in sight or not. Fails where one isn't told
// in that time.
Result<std::optional<AccessibleElement>> first_filled_cell(const ElementReference& sheet,
                                                           std::span<const CellPlace> cells,
                                                           Milliseconds limit, std::stop_token stop);

} // namespace zizo
