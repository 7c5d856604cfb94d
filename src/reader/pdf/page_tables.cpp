#include "reader/pdf/page_tables.h"

#include "base/text.h"
#include "reader/pdf/table_columns.h"

#include <charconv>
#include <cmath>
#include <optional>

namespace zizo {

namespace {

// ---- Lists: rows whose cells stand below each other, and that are no table. A list of contents, a program's
// numbered lines, points.

// "Introduction . . . . . 5"
std::size_t count_leaders(const PageRow& row) {
    constexpr std::size_t fewest_dots = 4;
    std::size_t leaders = 0, dots = 0;
    for (const PageCell& cell : row.cells)
        for (const PageWord* word : cell.words)
            for (const char letter : word->text) {
                dots = letter == '.' ? dots + 1 : 0;
                leaders += dots == fewest_dots ? 1 : 0;
            }
    return leaders;
}

// "5" or "5."
std::optional<int> number_in(const PageWord& word) {
    std::string_view text = word.text;
    if (text.ends_with('.')) text.remove_suffix(1);
    int number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

// Chapters may have no leaders.
bool is_list_of_contents(Rows rows) {
    std::size_t full = 0, with_leader = 0, page_falls = 0;
    int page = 0;
    for (const PageRow& row : rows) {
        if (!has_several_cells(row)) continue;
        ++full;
        with_leader += count_leaders(row) > 0 ? 1 : 0;
        const int next = number_in(*row.cells.back().words.back()).value_or(-1);
        page_falls += next < page ? 1 : 0;
        page = next;
    }
    return 3 * with_leader >= full || (with_leader > 0 && page_falls == 0);
}

bool is_bullet(const PageWord& word) {
    const std::u32string letters = to_characters(word.text);
    return letters.size() == 1 && !is_letter_or_digit(letters.front());
}

// Neither a code nor a year.
std::optional<int> place_in_list(const PageCell& cell) {
    const std::optional<int> number = cell.words.size() == 1 ? number_in(*cell.words.front()) : std::nullopt;
    const bool is_year = number > 1900 && number < 2100;
    return is_year || cell.words.front()->text.starts_with('0') ? std::nullopt : number;
}

bool has_letter(const PageCell& cell) {
    return std::ranges::any_of(cell.words, [](const PageWord* word) {
        return std::ranges::any_of(to_characters(word->text), is_letter);
    });
}

// Like a program's lines, or points: without what stands before them it would be no table.
bool has_numbers_or_bullets(Rows rows) {
    std::size_t full = 0, marked = 0, with_more = 0;
    std::optional<int> last;
    for (const PageRow& row : rows) {
        const PageCell& first = row.cells.front();
        const std::optional<int> number = place_in_list(first);
        if (has_several_cells(row)) {
            const bool follows = number && (!last || *number == *last + 1);
            const bool is_marked = follows || (first.words.size() == 1 && is_bullet(*first.words.front()));
            if (full == 0 && !is_marked) return false; // it has headings
            ++full;
            marked += is_marked ? 1 : 0;
            with_more += row.cells.size() > 2 || !has_letter(row.cells[1]) ? 1 : 0;
        }
        if (number) last = number;
    }
    return 10 * marked >= 8 * full && 2 * with_more < full;
}

bool is_list(Rows rows) { return is_list_of_contents(rows) || has_numbers_or_bullets(rows); }

bool has_lists_side_by_side(Rows rows) {
    return std::ranges::any_of(rows, [](const PageRow& row) { return count_leaders(row) > 1; });
}

// ---- Tables

// The next line of a cell that stands between others, like the purpose of a payment between its date and its
// amount. `full` has such cells.
bool goes_on_below(const PageRow& row, const PageRow& full) {
    constexpr double close = 1;
    return row.cells.size() == 1 && full.cells.size() > 2 &&
           std::any_of(full.cells.begin() + 1, full.cells.end() - 1, [&](const PageCell& cell) {
               return std::abs(cell.across.left - row.cells.front().across.left) < close;
           });
}

// Rows that follow each other closely, most of them with several cells.
std::vector<Rows> groups_of(const std::vector<PageRow>& rows) {
    constexpr double most_distance = 4.5; // in letters' heights
    constexpr std::size_t most_between = 5;
    std::vector<Rows> groups;
    for (std::size_t begin = 0; begin < rows.size(); ++begin) {
        if (!has_several_cells(rows[begin])) continue;
        std::size_t last = begin, several = begin,
                    full = begin; // the last row with several cells, and with more
        for (std::size_t at = begin + 1; at < rows.size() && at - last <= most_between; ++at) {
            const PageRow& row = rows[at];
            if (row.text_column != rows[last].text_column ||
                row.top - rows[at - 1].bottom > most_distance * row.size)
                break;
            const bool is_text_below = at > last + 1 &&
                                       count_met(rows[several], row.cells.front().across) > 1 &&
                                       !has_several_cells(row);
            if (is_text_below) break;
            if (has_several_cells(row)) several = at;
            if (row.cells.size() > 2) full = at;
            if (several == at || goes_on_below(row, rows[full])) last = at;
        }
        if (several > begin) groups.push_back(Rows(rows).subspan(begin, last - begin + 1));
        begin = last;
    }
    return groups;
}

// Two headings with their numbers are no table yet, and neither is a list with its words explained.
bool has_enough_rows(Rows rows, std::size_t columns) {
    const std::size_t full = std::ranges::count_if(rows, has_several_cells);
    if (columns > 2) return full >= 2;
    const bool has_number = std::ranges::any_of(
        rows, [](const PageRow& row) { return has_several_cells(row) && has_digit(row.cells.back()); });
    return columns == 2 && full >= (has_number ? 2 : 3) && 2 * full >= rows.size();
}

// Texts that merely stand side by side have lines at heights of their own.
bool is_accidental(Rows rows) {
    std::size_t between = 0;
    for (std::size_t at = 1; at < rows.size(); ++at) {
        const double size = std::min(rows[at].size, rows[at - 1].size);
        between += rows[at].top - rows[at - 1].bottom < 0.75 * size ? 1 : 0;
    }
    return 10 * between > rows.size();
}

// Whether rows are drawn on from what stands left of this column to the rest; true if none has both.
bool are_drawn_across(Rows rows, const TableColumns& columns, std::size_t column) {
    std::size_t on_both_sides = 0, drawn_across = 0;
    for (const PageRow& row : rows) {
        const auto right = std::ranges::find_if(
            row.cells, [&](const PageCell& cell) { return columns.column_of(cell.across) >= column; });
        if (right == row.cells.begin() || right == row.cells.end()) continue;
        ++on_both_sides;
        drawn_across += std::any_of(row.cells.begin(), right, [&](const PageCell& left) {
            return std::any_of(right, row.cells.end(), [&](const PageCell& cell) {
                const PageWord &last = *left.words.back(), &first = *cell.words.front();
                return follows_directly(last, first) || is_blank_between(last, first);
            });
        });
    }
    return on_both_sides < 2 || 10 * drawn_across >= on_both_sides;
}

// A table is drawn row by row. Tables and texts side by side, like a long list in two halves or a letter's
// address and date, are drawn one after the other. The first column of the right one, if both have several.
std::optional<std::size_t> where_halves_meet(Rows rows, const TableColumns& columns) {
    for (std::size_t column = 2; column + 1 < columns.count(); ++column)
        if (!are_drawn_across(rows, columns, column)) return column;
    return std::nullopt;
}

bool stand_side_by_side(Rows rows, const TableColumns& columns) {
    std::size_t parted = 0;
    for (std::size_t column = 1; column < columns.count(); ++column)
        parted += are_drawn_across(rows, columns, column) ? 0 : 1;
    constexpr std::size_t rows_of_a_table = 6; // which some programs draw column by column
    return parted + 1 == columns.count() && (parted == 1 || rows.size() < rows_of_a_table);
}

// Where no blanks are drawn, two full cells look like two words. The rows around them tell.
std::vector<PageCell> parted(const std::vector<PageCell>& cells, const TableColumns& columns) {
    std::vector<PageCell> parts;
    for (const PageCell& cell : cells) {
        const std::size_t begin = parts.size();
        const PageWord* before = nullptr;
        for (const PageWord* word : cell.words) {
            if (!before ||
                (!is_blank_between(*before, *word) && columns.are_apart(before->across, word->across)))
                parts.emplace_back();
            parts.back().add(*word);
            before = word;
        }
        const bool all_fit = std::all_of(parts.begin() + begin, parts.end(), [&](const PageCell& part) {
            return columns.has_edge_of(part.across);
        });
        if (all_fit) continue;
        parts.resize(begin);
        parts.push_back(cell);
    }
    return parts;
}

PageTable list_of(Rows rows) {
    PageTable list;
    for (const PageRow& row : rows) {
        list.lines.insert(list.lines.end(), row.lines.begin(), row.lines.end());
        for (const PageCell& cell : row.cells)
            list.text.append(&cell == &row.cells.front() ? "" : " ").append(cell.text());
        list.text += '\n';
    }
    return list;
}

std::string text_of(const PageRow& row, const TableColumns& columns) {
    std::string text;
    std::size_t column = 0;
    const std::vector<PageCell> cells = parted(row.cells, columns);
    for (const PageCell& cell : cells) {
        const bool is_first = &cell == &cells.front();
        const std::size_t wanted = std::max(columns.column_of(cell.across), is_first ? 0 : column + 1);
        text.append(wanted - column, '\t').append(cell.text());
        column = wanted;
    }
    return text + '\n';
}

// More than anybody could read on a page, and slow.
bool is_absurd(const std::vector<PageLine>& lines) {
    constexpr std::size_t most_lines = 2'000, most_words = 50'000;
    std::size_t words = 0;
    for (const PageLine& line : lines)
        words += line.words.size();
    return lines.size() > most_lines || words > most_words;
}

bool runs_to_the_left(const PageLine& line) {
    return std::ranges::any_of(line.words, [](const PageWord& word) {
        return std::ranges::any_of(to_characters(word.text), [](char32_t letter) {
            return (letter >= 0x590 && letter < 0x900) || (letter >= 0xFB1D && letter < 0xFE00) ||
                   (letter >= 0xFE70 && letter < 0xFEFF);
        });
    });
}

std::vector<PageRow> half_of(Rows rows, const std::vector<PageLine>& lines, const Span& place) {
    std::vector<PageRow> half;
    for (const PageRow& row : rows) {
        PageRow part = row;
        std::erase_if(part.cells, [&](const PageCell& cell) { return !place.meets(cell.across); });
        std::erase_if(part.lines, [&](std::size_t line) { return !place.meets(lines[line].across()); });
        if (!part.cells.empty()) half.push_back(std::move(part));
    }
    return half;
}

void add_tables(std::vector<PageTable>& tables, const std::vector<PageLine>& lines,
                const std::vector<PageRow>& rows, const std::vector<Span>& columns_before) {
    for (const Rows group : groups_of(rows)) {
        const bool is_in_lines = is_list(group);
        if (is_in_lines && !has_lists_side_by_side(group)) {
            tables.push_back(list_of(group));
            continue;
        }
        const TableColumns columns(group, tables.empty() ? columns_before : tables.back().columns);
        if (!has_enough_rows(group, columns.count_apart()) || is_accidental(group)) continue;
        if (const auto right = where_halves_meet(group, columns)) {
            const double middle = (columns.spans()[*right - 1].right + columns.spans()[*right].left) / 2;
            add_tables(tables, lines, half_of(group, lines, {-far_away, middle}), {});
            add_tables(tables, lines, half_of(group, lines, {middle, far_away}), {});
            continue;
        }
        if (is_in_lines || stand_side_by_side(group, columns)) continue;
        PageTable table{.columns = columns.spans()};
        for (const PageRow& row : group) {
            table.lines.insert(table.lines.end(), row.lines.begin(), row.lines.end());
            table.text += text_of(row, columns);
        }
        tables.push_back(std::move(table));
    }
}

} // namespace

std::vector<PageTable> find_tables(const std::vector<PageLine>& lines,
                                   const std::vector<Span>& columns_before) {
    if (is_absurd(lines)) return {};
    if (std::ranges::any_of(lines, runs_to_the_left)) return {}; // the library alone knows its order
    std::vector<PageTable> tables;
    add_tables(tables, lines, rows_of(lines), columns_before);
    return tables;
}

} // namespace zizo
