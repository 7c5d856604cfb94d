#pragma once

#include "reader/pdf/page_layout.h"

namespace zizo {

// Where running text stands in columns, a row goes no further than its column.
class TextColumns {
public:
    explicit TextColumns(const std::vector<PageLine>& lines);
    std::size_t column_of(const PageLine& line) const; // 0 for what belongs to none

private:
    std::vector<Span> columns_;
    Span down_ = no_span;
};

} // namespace zizo
