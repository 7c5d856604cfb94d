#pragma once

#include "reader/pdf/page_layout.h"

#include <span>

namespace zizo {

// What stands together in a row. A wrapped cell has the words of all its lines.
struct PageCell {
    Span across = no_span;
    std::vector<const PageWord*> words{};

    void add(const PageWord& word);
    std::string text() const;
};

struct PageRow {
    double top = 0, bottom = 0, size = 0; // the first two of its baselines
    std::size_t text_column = 0;
    std::vector<std::size_t> lines{};
    std::vector<PageCell> cells{}; // from the left
};

using Rows = std::span<const PageRow>;

inline bool has_several_cells(const PageRow& row) { return row.cells.size() > 1; }

// The rows point into the lines.
std::vector<PageRow> rows_of(const std::vector<PageLine>& lines);

// Whether the page draws `right` right after `left`, with a blank between them or without.
bool is_blank_between(const PageWord& left, const PageWord& right);
bool follows_directly(const PageWord& left, const PageWord& right);

} // namespace zizo
