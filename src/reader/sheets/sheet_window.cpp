/*
 * Keeps a window's worth of a sheet whose cells arrive one by one, and turns it into rows of text.
 * add() widens the used range, which decides how many rows and columns are shown, and stores a
 * cell only if it lies within them. After the last cell, take_shared_texts() fills in the texts
 * that cells know only by number. window() must come last, since it empties the store.
 */
#include "reader/sheets/sheet_window.h"

#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr std::uint32_t most_columns = 200, most_rows = 5'000, most_cells = 400'000;

} // namespace

SheetCell* SheetCells::add(std::uint32_t row, std::uint32_t column) {
    if (!is_used(row, column)) extend(row, column);
    if (!is_shown(row, column)) return nullptr;
    // The sweep comes before the new cell goes in, because erasing from the deque would invalidate
    // the pointer returned here.
    if (cells_.size() >= most_kept_) drop_what_is_not_shown();
    return &cells_.emplace_back(SheetCell{row, column, SheetCell::not_shared, {}});
}

// The window's far corner only ever comes nearer, so what lies beyond it now is never shown.
void SheetCells::extend(std::uint32_t row, std::uint32_t column) {
    first_row_ = std::min(first_row_, row);
    last_row_ = std::max(last_row_, row);
    first_column_ = std::min(first_column_, column);
    last_column_ = std::max(last_column_, column);
    columns_shown_ = std::min(last_column_ - first_column_ + 1, most_columns);
    // Wide sheets show fewer rows: 80 columns allow 5,000, 100 allow 4,000 and 200 allow 2,000.
    rows_shown_ = std::min(most_cells / columns_shown_, most_rows);
}

void SheetCells::drop_what_is_not_shown() {
    std::erase_if(cells_, [this](const SheetCell& cell) { return !is_shown(cell.row, cell.column); });
    // Repeated cells at a shown place all stay, so a sweep may free little. The limit then rises
    // to leave room for 50,000 more before the next one.
    most_kept_ = std::max(most_kept_, cells_.size() + most_cells / 8);
}

bool SheetCells::lacks_shared_texts() const {
    return std::ranges::any_of(cells_,
                               [](const SheetCell& cell) { return cell.shared != SheetCell::not_shared; });
}

void SheetCells::take_shared_texts(const std::function<bool(std::string*)>& next) {
    constexpr std::uint32_t most_texts = 1 << 24; // more than the largest file that we open has room for
    const auto waits = [this](const SheetCell& cell) {
        // not_shared is above the limit too, so this one test also leaves out the cells that have
        // their own text.
        return cell.shared < most_texts && is_shown(cell.row, cell.column);
    };
    // A text is read into one of its cells, and the others copy it from there.
    std::vector<std::string*> places;
    for (SheetCell& cell : cells_) {
        if (!waits(cell)) continue;
        if (cell.shared >= places.size()) places.resize(cell.shared + 1);
        places[cell.shared] = &cell.text;
    }
    // For cells with the numbers 7, 2 and 7 there are 8 places, six of them null, whose texts are
    // read past and not kept.
    for (std::string* place : places)
        if (!next(place)) break;
    for (SheetCell& cell : cells_)
        if (waits(cell)) cell.text = *places[cell.shared];
}

SheetWindow SheetCells::window() {
    SheetWindow window;
    if (columns_shown_ == 0) return window;
    window.first_row = first_row_ + 1;
    window.first_col = first_column_ + 1;
    window.total_rows = last_row_ - first_row_ + 1;
    window.total_cols = last_column_ - first_column_ + 1;
    window.rows.resize(std::min<std::uint64_t>(window.total_rows, rows_shown_));
    window.truncated = window.total_cols > columns_shown_ || window.total_rows > window.rows.size();

    for (; !cells_.empty(); cells_.pop_front()) { // so that the rows get the memory of the cells
        SheetCell& cell = cells_.front();
        if (!is_shown(cell.row, cell.column)) continue;
        std::vector<std::string>& row = window.rows[cell.row - first_row_];
        row.resize(columns_shown_);
        // Of two cells at the same place, the later one wins.
        row[cell.column - first_column_] =
            is_valid_utf8(cell.text) ? std::move(cell.text) : to_valid_utf8(cell.text);
    }
    for (std::vector<std::string>& row : window.rows)
        while (!row.empty() && row.back().empty())
            row.pop_back();
    return window;
}

} // namespace zizo
