/*
 * Tells lists from tables by what stands in the cells of the rows. is_list looks for leaders, the
 * dots between an entry and its page, then for numbers that count up or bullets in the first cell;
 * has_lists_side_by_side asks for two leaders in one row. Each row needs a cell and each cell a
 * word, since the first ones are taken without a test.
 */
#include "reader/pdf/page_lists.h"

#include "base/text.h"

#include <charconv>
#include <optional>

namespace zizo {

namespace {

// "Introduction . . . . . 5"
std::size_t count_leaders(const PageRow& row) {
    constexpr std::size_t fewest_dots = 4;
    std::size_t leaders = 0, dots = 0;
    for (const PageCell& cell : row.cells)
        for (const PageWord* word : cell.words)
            for (const char letter : word->text) {
                // The count runs on from word to word and cell to cell, so dots drawn one by one
                // add up. A leader counts once, at its fourth dot: five dots give 1.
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
    const std::size_t full = std::ranges::count_if(rows, has_several_cells);
    const std::size_t with_leader = std::ranges::count_if(
        rows, [](const PageRow& row) { return has_several_cells(row) && count_leaders(row) > 0; });
    // A third is enough, such as 2 of 6 full rows.
    return 3 * with_leader >= full;
}

bool is_bullet(const PageWord& word) {
    // Counts characters, not bytes, as a bullet may take several in UTF-8.
    const std::u32string letters = to_characters(word.text);
    return letters.size() == 1 && !is_letter_or_digit(letters.front());
}

// Neither a code nor a year.
std::optional<int> place_in_list(const PageCell& cell) {
    const std::optional<int> number = cell.words.size() == 1 ? number_in(*cell.words.front()) : std::nullopt;
    // An empty number fails the first comparison; 1901 to 2099 count as years.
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
        // Also from rows of one cell, and after a gap: with 1, 2, 4, 5 only the 4 is unmarked,
        // though 3 of 4 still falls short of the eight tenths below.
        if (number) last = number;
    }
    return 10 * marked >= 8 * full && 2 * with_more < full;
}

} // namespace

bool is_list(Rows rows) { return is_list_of_contents(rows) || has_numbers_or_bullets(rows); }

bool has_lists_side_by_side(Rows rows) {
    return std::ranges::any_of(rows, [](const PageRow& row) { return count_leaders(row) > 1; });
}

} // namespace zizo
