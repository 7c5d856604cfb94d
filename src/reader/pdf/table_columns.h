#pragma once

#include "reader/pdf/page_rows.h"

namespace zizo {

bool has_digit(const PageCell& cell);

// How many cells of the row stand above or below this place.
std::size_t count_met(const PageRow& row, const Span& place);

// The cells that stand below each other. What reaches over several of them, like a title, has no say.
class TableColumns {
public:
    // Where a page goes on with the table of the last one, the headings stand only there: `before` are its
    // columns, and count if these rows fit.
    TableColumns(Rows rows, const std::vector<Span>& before);

    std::size_t count() const { return columns_.size(); }
    std::size_t count_apart() const; // without those that most rows write across
    bool are_apart(const Span& one, const Span& other) const;
    const std::vector<Span>& spans() const { return columns_; }
    std::size_t column_of(const Span& cell) const;
    bool has_edge_of(const Span& cell) const; // or its middle

private:
    struct Use;
    bool go_on_from(const std::vector<Span>& before) const;
    std::vector<Use> uses() const;
    void join_headings(bool from_the_left);
    bool is_crossed(const Span& between) const;

    Rows rows_;
    std::vector<Span> columns_;
    std::vector<bool> are_apart_{}; // each from the next one
};

} // namespace zizo
