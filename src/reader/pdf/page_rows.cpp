/*
 * Builds rows of cells from the lines of a page. rows_of first lets Cells find out whether the
 * page draws blanks between words, as that sets the gap that parts two cells. rows_as_drawn then
 * sorts the lines by text column and baseline, gathers those of about one height into a row and
 * cuts it into cells. WrappedRows joins neighbouring rows where a cell goes on below, told by the
 * blanks and the order in which the page draws the words. The cells only point to words, so the
 * lines must stay where they are throughout.
 */
#include "reader/pdf/page_rows.h"

#include "base/text.h"

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>

namespace zizo {

namespace {

bool ends_in_letter(const std::string& text) {
    return !text.empty() && is_letter(to_characters(last_characters(text, 1)).front());
}

bool begins_in_lower_case(const std::string& text) {
    const std::string_view first = first_characters(text, 1);
    // Digits and signs may equal their own lower case, so it takes a letter too; an empty text
    // gives false.
    return ends_in_letter(std::string(first)) && lower_case(first) == first;
}

// ---- Columns of running text

struct Block {
    // no_span is inside out, so the first line added sets both spans alone.
    Span across = no_span, down = no_span;
    double size = 0;
    std::vector<const PageLine*> lines{};

    void add(const PageLine& line) {
        across = across.with(line.across());
        down = down.with({line.baseline - line.size, line.baseline});
        size = std::max(size, line.size);
        lines.push_back(&line);
    }
};

// Most of its lines are full, and have several words.
bool is_running_text(const Block& block) {
    // The last line of a paragraph may be short, so one line is left out of the count: of 6 lines,
    // 3 must be wider than three quarters of the block, with 24 words in all.
    constexpr std::size_t fewest_lines = 3, fewest_words = 4;
    if (block.lines.size() < fewest_lines) return false;
    std::size_t full = 0, words = 0;
    for (const PageLine* line : block.lines) {
        words += line->words.size();
        full += line->across().width() > 0.75 * block.across.width() ? 1 : 0;
    }
    return words >= fewest_words * block.lines.size() && 10 * full >= 6 * (block.lines.size() - 1);
}

std::vector<Block> running_texts(const std::vector<PageLine>& lines) {
    std::map<int, Block> blocks;
    for (const PageLine& line : lines)
        blocks[line.block].add(line);
    std::vector<Block> texts;
    for (auto& [number, block] : blocks)
        if (is_running_text(block)) texts.push_back(std::move(block));
    return texts;
}

bool stand_side_by_side(const Block& one, const Block& other) {
    const double shared =
        std::min(one.down.right, other.down.right) - std::max(one.down.left, other.down.left);
    return !one.across.meets(other.across) && shared > 2 * one.size;
}

// Where running text stands in columns, a row goes no further than its column.
class TextColumns {
public:
    explicit TextColumns(const std::vector<PageLine>& lines);
    std::size_t column_of(const PageLine& line) const; // 0 for what belongs to none

private:
    std::vector<Span> columns_;
    Span down_ = no_span;
};

TextColumns::TextColumns(const std::vector<PageLine>& lines) {
    const std::vector<Block> texts = running_texts(lines);
    for (const Block& text : texts) {
        if (std::ranges::none_of(texts, [&](auto& other) { return stand_side_by_side(text, other); }))
            continue;
        columns_.push_back(text.across);
        down_ = down_.with(text.down);
    }
    // Texts below each other in one column become one span; column_of relies on the order from the
    // left.
    columns_ = joined(std::move(columns_));
}

// With columns that begin at 50 and 310 and size 10, a line from 312 to 500 gets 2. One from 52 to
// 500 starts in the first but reaches past 320, so like a headline it belongs to none. A short
// line left of both still gets 1.
std::size_t TextColumns::column_of(const PageLine& line) const {
    if (columns_.size() < 2 || line.baseline < down_.left || line.baseline > down_.right) return 0;
    const Span across = line.across();
    std::size_t column = 0;
    while (column < columns_.size() && across.left >= columns_[column].left - line.size)
        ++column;
    const bool goes_beyond = column < columns_.size() && across.right > columns_[column].left + line.size;
    return goes_beyond ? 0 : std::max<std::size_t>(column, 1);
}

// ---- In one line

class Cells {
public:
    explicit Cells(const std::vector<PageLine>& lines) : lines_(lines), blanks_are_drawn_(are_drawn(lines)) {}

    std::vector<PageCell> of(const PageRow& row) const {
        std::vector<const PageWord*> words;
        for (const std::size_t line : row.lines)
            for (const PageWord& word : lines_[line].words)
                words.push_back(&word);
        std::ranges::sort(words, {}, [](const PageWord* word) { return word->across.left; });
        std::vector<PageCell> cells;
        for (std::size_t at = 0; at < words.size(); ++at) {
            if (at == 0 || stand_apart(*words[at - 1], *words[at], row.size)) cells.emplace_back();
            cells.back().add(*words[at]);
        }
        return cells;
    }

    // In the next line.
    bool goes_on(const PageCell& above, const PageCell& below) const {
        // Where the page draws no blanks this is false for all cells, and only the drawing order
        // can join lines. Otherwise a word that ends in a hyphen may go on directly, without a
        // blank.
        const PageWord &last = *above.words.back(), &first = *below.words.front();
        return blanks_are_drawn_ && above.across.meets(below.across) &&
               (is_blank_between(last, first) || (follows_directly(last, first) && last.text.ends_with('-')));
    }

private:
    // TeX and others leave a gap between words where most programs draw a blank.
    static bool are_drawn(const std::vector<PageLine>& lines) {
        // Only narrow gaps after a letter are counted, as between the words of a sentence. A fifth
        // with blanks is enough: 20 with and 80 without give true.
        std::size_t with = 0, without = 0;
        for (const PageLine& line : lines)
            for (std::size_t at = 1; at < line.words.size(); ++at)
                if (const PageWord &left = line.words[at - 1], &right = line.words[at];
                    right.across.left - left.across.right < 0.5 * line.size && ends_in_letter(left.text))
                    ++(is_blank_between(left, right) ? with : without);
        return with > 0 && 4 * with >= without;
    }

    // Two full cells of a sheet stand as close to each other as two words, but no blank is drawn between
    // them.
    bool stand_apart(const PageWord& left, const PageWord& right, double size) const {
        const double gap = right.across.left - left.across.right;
        // In a stretched line all gaps are wide: with size 10 and a narrowest gap of 8, a new cell
        // takes more than 12.8, not 9. With no blank between them, more than 1 is enough, or 9
        // where the page draws none.
        if (is_blank_between(left, right)) return gap > std::max(0.9 * size, 1.6 * left.blank);
        return gap > (blanks_are_drawn_ ? 0.1 : 0.9) * size;
    }

    const std::vector<PageLine>& lines_;
    const bool blanks_are_drawn_;
};

std::vector<PageRow> rows_as_drawn(const std::vector<PageLine>& lines, const Cells& cells) {
    struct Place {
        std::size_t column;
        double baseline;
        std::size_t line;
        auto operator<=>(const Place&) const = default;
    };
    const TextColumns columns(lines);
    std::vector<Place> places;
    // Turned lines get columns of their own at the far end of the range, one for each turn, so
    // they never share a row with upright ones.
    for (std::size_t at = 0; at < lines.size(); ++at)
        places.push_back({lines[at].turned == 0 ? columns.column_of(lines[at]) : SIZE_MAX - lines[at].turned,
                          lines[at].baseline, at});
    std::ranges::sort(places);

    std::vector<PageRow> rows;
    for (const auto& [column, baseline, at] : places) {
        const double size = lines[at].size;
        // Measured from the first baseline of the row, so that small steps don't add up: at size
        // 10, 100 and 102 share a row, but 104 starts the next.
        if (rows.empty() || rows.back().text_column != column ||
            baseline - rows.back().top > 0.3 * std::max(size, rows.back().size))
            rows.push_back({baseline, baseline, size, column});
        rows.back().size = std::max(rows.back().size, size);
        rows.back().lines.push_back(at);
    }
    // Only now, since cutting needs all words of the row and its final size.
    for (PageRow& row : rows)
        row.cells = cells.of(row);
    return rows;
}

// ---- In several lines

// A cell of several lines makes one row of them, whatever stands beside it in one line, high or low.
class WrappedRows {
public:
    WrappedRows(const std::vector<PageRow>& rows, const Cells& cells) : rows_(rows), cells_(cells) {
        for (std::size_t row = 0; row < rows_.size(); ++row)
            for (const PageCell& cell : rows_[row].cells) {
                // The keys count on words having different places in the drawing order; the cells
                // pointed to belong to rows_, which must not change.
                begins_[cell.words.front()->drawn] = {row, &cell};
                ends_[cell.words.back()->drawn] = {row, &cell};
            }
    }

    std::vector<PageRow> joined() const {
        std::vector<PageRow> joined;
        for (std::size_t begin = 0; begin < rows_.size();) {
            // A run holds at least one row, so the loop ends. One that one_row turns down keeps
            // its rows as they are, and the search goes on behind it.
            const std::size_t end = end_of_wrapped(begin);
            if (auto row = one_row(begin, end))
                joined.push_back(std::move(*row));
            else
                joined.insert(joined.end(), rows_.begin() + begin, rows_.begin() + end);
            begin = end;
        }
        return joined;
    }

private:
    struct Place {
        std::size_t row;
        const PageCell* cell;
    };
    using Places = std::unordered_map<int, Place>;

    static const Place* find(const Places& places, int drawn) {
        const auto found = places.find(drawn);
        return found == places.end() ? nullptr : &found->second;
    }

    std::size_t end_of_wrapped(std::size_t begin) const {
        std::size_t last = begin;
        // The end may move while the loop runs, as later rows can stretch the run: if row 0
        // reaches 2 and row 2 reaches 4, it ends behind 4.
        for (std::size_t row = begin; row <= last; ++row)
            for (const PageCell& cell : rows_[row].cells)
                last = std::max(last, last_line({row, &cell}));
        return last + 1;
    }

    // Most programs draw a blank where a line of the cell ends. Browsers don't, but lines that follow each
    // other belong to one cell if what is drawn before or after them stands at the height of another one of
    // them.
    std::size_t last_line(const Place& first) const {
        const Place* next = next_drawn(first);
        const bool goes_on = next && is_below(first, *next, 2) && cells_.goes_on(*first.cell, *next->cell);
        // One step is enough here, as end_of_wrapped comes to the next line itself.
        const std::size_t after_blank = goes_on ? next->row : first.row;
        Place last = first;
        for (; next && follow_directly(last, *next) && is_below(last, *next, 1.6); next = next_drawn(last))
            last = *next;
        if (last.row == first.row) return after_blank;
        // A neighbour drawn before the cell in its first row, or after it in its last, would also
        // fit separate rows and proves nothing. But if a cell covers rows 4 to 6 and the next one
        // drawn stands in row 5, the three lines belong together.
        const Place* before = find(ends_, first.cell->words.front()->drawn - 1);
        const bool is_wrapped =
            (before && follow_directly(*before, first) && before->row > first.row &&
             before->row <= last.row) ||
            (next && follow_directly(last, *next) && next->row >= first.row && next->row < last.row);
        return is_wrapped ? last.row : after_blank;
    }

    const Place* next_drawn(const Place& place) const {
        return find(begins_, place.cell->words.back()->drawn + 1);
    }
    static bool follow_directly(const Place& one, const Place& next) {
        return follows_directly(*one.cell->words.back(), *next.cell->words.front());
    }
    bool is_below(const Place& above, const Place& below, double most_heights) const {
        // Measured between first baselines: at size 10, a factor of 1.6 allows 16 points.
        const PageRow &row = rows_[above.row], &next = rows_[below.row];
        return below.row > above.row && next.text_column == row.text_column &&
               next.top - row.top <= most_heights * row.size && below.cell->across.meets(above.cell->across);
    }

    // None if something beside the long cell has rows of its own.
    std::optional<PageRow> one_row(std::size_t begin, std::size_t end) const {
        PageRow one = rows_[begin];
        std::set<const PageWord*> wrapped_by_order; // the first words of those cells
        for (std::size_t at = begin + 1; at < end; ++at) {
            const PageRow& row = rows_[at];
            one.bottom = row.bottom;
            one.size = std::max(one.size, row.size);
            one.lines.insert(one.lines.end(), row.lines.begin(), row.lines.end());
            for (const PageCell& cell : row.cells) {
                const auto above = std::ranges::find_if(
                    one.cells, [&](const PageCell& other) { return other.across.meets(cell.across); });
                if (above == one.cells.end()) {
                    one.cells.push_back(cell);
                    continue;
                }
                if (!cells_.goes_on(*above, cell)) {
                    // Neither a blank nor the order links it to the cell above, so it has a row of
                    // its own and the run stays unjoined.
                    if (!follows_directly(*above->words.back(), *cell.words.front())) return std::nullopt;
                    wrapped_by_order.insert(above->words.front());
                }
                for (const PageWord* word : cell.words)
                    above->add(*word);
            }
        }
        // Some programs draw a whole column before the next one.
        if (2 * wrapped_by_order.size() > one.cells.size()) return std::nullopt;
        std::ranges::sort(one.cells, {}, [](const PageCell& cell) { return cell.across.left; });
        return one;
    }

    const std::vector<PageRow>& rows_;
    const Cells& cells_;
    Places begins_, ends_; // by the first word and by the last one
};

} // namespace

void PageCell::add(const PageWord& word) {
    across = across.with(word.across);
    words.push_back(&word);
}

std::string PageCell::text() const {
    std::string text;
    const PageWord* before = nullptr;
    for (const PageWord* word : words) {
        // A word further left than the one before it starts a new line. There "pay-" and "ment"
        // become "payment", while "Anglo-" and "Saxon" keep the hyphen; neither pair gets a blank.
        const bool is_hyphenated =
            before && before->text.ends_with('-') && word->across.left < before->across.left;
        if (is_hyphenated && begins_in_lower_case(word->text))
            text.pop_back();
        else if (before && !is_hyphenated && !before->is_joined)
            text += ' ';
        text += word->text;
        before = word;
    }
    return text;
}

bool is_blank_between(const PageWord& left, const PageWord& right) {
    // With more than four bytes of blanks, follows_directly fails as well, so nothing links the
    // two words.
    constexpr int most_bytes = 4;
    return right.drawn == left.drawn + 1 && right.blanks_before > 0 && right.blanks_before <= most_bytes;
}

bool follows_directly(const PageWord& left, const PageWord& right) {
    return right.drawn == left.drawn + 1 && right.blanks_before == 0;
}

std::vector<PageRow> rows_of(const std::vector<PageLine>& lines) {
    const Cells cells(lines);
    const std::vector<PageRow> drawn = rows_as_drawn(lines, cells);
    return WrappedRows(drawn, cells).joined();
}

} // namespace zizo
