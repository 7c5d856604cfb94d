#pragma once

#include "base/record.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <vector>

namespace zizo {

// The part of a sheet that is shown: at most 200 columns, 5,000 rows and 400,000 cells from the first used
// one.
struct SheetWindow {
    std::vector<std::string> sheets;            // all of the workbook
    std::string sheet;                          // the one shown
    std::vector<std::vector<std::string>> rows; // without the empty cells at their ends
    std::uint32_t first_row = 1, first_col = 1;
    std::uint64_t total_rows = 0, total_cols = 0; // of the used range
    bool truncated = false;

    FIELDS(SheetWindow, sheets, sheet, rows, first_row, first_col, total_rows, total_cols, truncated)
};

// What no spreadsheet program goes beyond. Cells that a file claims to have there are no cells.
constexpr struct {
    std::uint32_t rows = 1'048'576, columns = 16'384;
} largest_sheet;

struct SheetCell {
    static constexpr std::uint32_t not_shared = UINT32_MAX;
    std::uint32_t row, column;
    std::uint32_t shared = not_shared; // the number of its text in the workbook's table of texts
    std::string text;
};

// Takes the cells of a sheet of any size as they are read, and keeps only those that the window can show.
class SheetCells {
public:
    // There is a cell with a value; rows and columns count from 0. Where its text belongs (until the next
    // call), or null when the window does not show it.
    SheetCell* add(std::uint32_t row, std::uint32_t column);
    void extend(std::uint32_t row, std::uint32_t column); // the used range reaches to there
    // False when a cell there would change nothing, so that nobody has to read it. In a large sheet most are
    // so.
    bool wants(std::uint32_t row, std::uint32_t column) const {
        return !is_used(row, column) || is_shown(row, column);
    }

    bool lacks_shared_texts() const;
    // For the cells that have a number in place of a text. `next` reads the table's next text, into `text` if
    // that is given, and says false at the end.
    void take_shared_texts(const std::function<bool(std::string* text)>& next);

    // Takes the texts out.
    SheetWindow window();

private:
    bool is_used(std::uint32_t row, std::uint32_t column) const {
        return row >= first_row_ && row <= last_row_ && column >= first_column_ && column <= last_column_;
    }
    bool is_shown(std::uint32_t row, std::uint32_t column) const {
        return row - first_row_ < rows_shown_ && column - first_column_ < columns_shown_;
    }
    void drop_what_is_not_shown();

    std::uint32_t first_row_ = UINT32_MAX, last_row_ = 0, first_column_ = UINT32_MAX, last_column_ = 0;
    std::uint32_t rows_shown_ = 0, columns_shown_ = 0; // at most, as far as the used range is known
    std::deque<SheetCell> cells_;
    std::size_t most_kept_ = 450'000;
};

} // namespace zizo
