/*
 * Works out the columns of a table from where the cells of its rows stand. The constructor does
 * all of the work in a fixed order: it collects the spans of cells, with the columns of the page
 * before if the rows fit them, joins them, merges headings into the columns they belong to, and
 * last notes which neighbours are truly apart. That note goes by the index of a column, so the
 * columns must not change after it. The other public methods only read the result.
 */
#include "reader/pdf/table_columns.h"

#include <cmath>
#include <cstdint>
#include <functional>

namespace zizo {

namespace {

bool stands_in_one(const Span& cell, const std::vector<Span>& columns) {
    return std::ranges::count_if(columns, [&](const Span& column) { return column.meets(cell); }) == 1;
}

} // namespace

bool has_digit(const PageCell& cell) {
    return std::ranges::any_of(cell.words, [](const PageWord* word) {
        return word->text.find_first_of("0123456789") != std::string::npos;
    });
}

std::size_t count_met(const PageRow& row, const Span& place) {
    // The search by halves needs cells that run from left to right without overlapping. With cells
    // at 0–10, 20–30 and 40–50 and a place of 25–45, it skips the first, and the loop asks the
    // other two whether they meet the place.
    auto cell = std::ranges::partition_point(
        row.cells, [&](const PageCell& cell) { return cell.across.right <= place.left; });
    std::size_t met = 0;
    for (; cell != row.cells.end() && cell->across.left < place.right; ++cell)
        met += cell->across.meets(place) ? 1 : 0;
    return met;
}

TableColumns::TableColumns(Rows rows, const std::vector<Span>& before) : rows_(rows) {
    std::vector<Span> cells = go_on_from(before) ? before : std::vector<Span>();
    for (const PageRow& row : rows)
        for (const PageCell& cell : row.cells)
            if (std::ranges::none_of(rows,
                                     [&](const PageRow& other) { return count_met(other, cell.across) > 1; }))
                cells.push_back(cell.across);
    columns_ = joined(std::move(cells));
    join_headings(true);
    join_headings(false);
    // Beyond this no gap is examined and are_apart_ stays empty: count_apart then gives 1, and
    // are_apart is false for any two cells.
    constexpr std::size_t most = 100; // which anybody could read
    for (std::size_t at = 0; at + 1 < columns_.size() && columns_.size() <= most; ++at)
        are_apart_.push_back(!is_crossed({columns_[at].right, columns_[at + 1].left}));
}

std::size_t TableColumns::count_apart() const {
    return columns_.empty() ? 0 : 1 + std::ranges::count(are_apart_, true);
}

bool TableColumns::are_apart(const Span& one, const Span& other) const {
    // Flag n stands between columns n and n + 1, so columns 1 and 3 are apart if flag 1 or 2 is
    // set. column_of can give an index past the last flag, hence the limits below.
    const auto [left, right] = std::minmax({column_of(one), column_of(other)});
    return left != right &&
           std::any_of(are_apart_.begin() + std::min(left, are_apart_.size()),
                       are_apart_.begin() + std::min(right, are_apart_.size()), std::identity());
}

// A heading and its number are no columns of the text below them, whose words go across.
bool TableColumns::is_crossed(const Span& between) const {
    // Each row with several cells has at most one say: crossed if a word reaches over the whole
    // gap, clear if words stand on both sides and none meets it. A tie keeps the columns apart.
    std::size_t crossed = 0, clear = 0;
    for (const PageRow& row : rows_) {
        if (!has_several_cells(row)) continue;
        bool is_crossed = false, is_met = false, has_left = false, has_right = false;
        for (const PageCell& cell : row.cells)
            for (const PageWord* word : cell.words) {
                is_crossed |= word->across.left < between.left && word->across.right > between.right;
                is_met |= word->across.meets(between);
                has_left |= word->across.right <= between.left;
                has_right |= word->across.left >= between.right;
            }
        crossed += is_crossed ? 1 : 0;
        clear += has_left && has_right && !is_met ? 1 : 0;
    }
    return crossed > clear;
}

std::size_t TableColumns::column_of(const Span& cell) const {
    const auto found = std::ranges::find_if(columns_, [&](const Span& column) { return column.meets(cell); });
    if (found != columns_.end()) return found - columns_.begin();
    // A cell that meets no column gets the index of the next one to its right, which is the number
    // of columns if there is none. Check this before using it as an index.
    return std::ranges::count_if(columns_, [&](const Span& column) { return column.right < cell.left; });
}

bool TableColumns::has_edge_of(const Span& cell) const {
    constexpr double close = 1;
    return std::ranges::any_of(columns_, [&](const Span& column) {
        const double left = column.left - cell.left, right = column.right - cell.right;
        // The sum is twice the distance between the middles, so these may differ by less than half
        // a unit.
        return std::abs(left) < close || std::abs(right) < close || std::abs(left + right) < close;
    });
}

bool TableColumns::go_on_from(const std::vector<Span>& before) const {
    std::size_t fit = 0, all = 0;
    for (const PageRow& row : rows_)
        for (const PageCell& cell : row.cells) {
            ++all;
            const bool is_alone = std::ranges::none_of(before, [&](const Span& column) {
                return column.meets(cell.across) && count_met(row, column) > 1;
            });
            fit += is_alone && stands_in_one(cell.across, before) ? 1 : 0;
        }
    // Nine cells in ten must fit: of 20, 18 are enough and 17 are not.
    return 10 * fit >= 9 * all;
}

// What stands in a column.
struct TableColumns::Use {
    std::size_t first = SIZE_MAX, last = 0, count = 0; // rows
    Span lefts = no_span, rights = no_span;
    bool has_number = false;

    void add(std::size_t row, const PageCell& cell) {
        first = std::min(first, row);
        last = std::max(last, row);
        ++count;
        // Spans without width gather the left edges, so the width of lefts tells how far these
        // scatter.
        lefts = lefts.with({cell.across.left, cell.across.left});
        rights = rights.with({cell.across.right, cell.across.right});
        has_number = has_number || has_digit(cell);
    }
    bool can_be_heading_of(const Use& below) const {
        constexpr std::size_t most_lines = 2;
        return count > 0 && count <= most_lines && !has_number && below.count > 0 && last < below.first;
    }
    // Left edges at 50, 50 and 50 with right ones at 70, 82 and 95 scatter by 0 and 25: the column
    // stands at the left. A single cell scatters by 0 on both sides and does not.
    bool stands_at_the_left() const { return lefts.width() < rights.width(); }
};

std::vector<TableColumns::Use> TableColumns::uses() const {
    std::vector<Use> uses(columns_.size());
    for (std::size_t row = 0; row < rows_.size(); ++row)
        for (const PageCell& cell : rows_[row].cells)
            if (stands_in_one(cell.across, columns_)) uses[column_of(cell.across)].add(row, cell);
    return uses;
}

// A sheet has its headings at the left of a column and the numbers at its right, or the other way round, so
// that they need not stand below each other.
void TableColumns::join_headings(bool from_the_left) {
    std::vector<Use> all = uses();
    for (std::size_t at = 0; at + 1 < columns_.size(); ++at) {
        const Use &heading = all[from_the_left ? at : at + 1], &below = all[from_the_left ? at + 1 : at];
        if (!heading.can_be_heading_of(below) || below.stands_at_the_left() == from_the_left) continue;
        columns_[at].right = columns_[at + 1].right;
        columns_.erase(columns_.begin() + at + 1);
        // Erasing has shifted the indices, so what was counted for each column no longer matches.
        all = uses();
    }
}

} // namespace zizo
