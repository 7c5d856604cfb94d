#pragma once

#include "reader/pdf/page_layout.h"

namespace zizo {

struct PageTable {
    std::vector<Span> columns{};
    std::vector<std::size_t> lines{}; // that it is made of
    std::string text{};               // a line for each row, with a tab between two columns
};

// A PDF knows no tables, only where its letters stand. `columns_before` are those of the last table on the
// page before, which may go on here.
std::vector<PageTable> find_tables(const std::vector<PageLine>& lines,
                                   const std::vector<Span>& columns_before);

} // namespace zizo
