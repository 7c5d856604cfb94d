/*
 * Finds the columns in which a page's running text is set, and tells which of them a line belongs
 * to. The constructor gathers lines into blocks by their number, keeps those that look like
 * running text, and makes columns of the ones that have another beside them. column_of then only
 * compares a line with these spans.
 */
#include "reader/pdf/text_columns.h"

#include <map>

namespace zizo {

namespace {

struct Block {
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
    constexpr std::size_t fewest_lines = 3, fewest_words = 4;
    if (block.lines.size() < fewest_lines) return false;
    std::size_t full = 0, words = 0;
    for (const PageLine* line : block.lines) {
        words += line->words.size();
        full += line->across().width() > 0.75 * block.across.width() ? 1 : 0;
    }
    // The last line of a paragraph is often short, so one line is let off: of six lines, three
    // must be full.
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
    // The height that both share, negative if one stands wholly above the other. At a size of 10
    // it must be more than 20.
    const double shared =
        std::min(one.down.right, other.down.right) - std::max(one.down.left, other.down.left);
    return !one.across.meets(other.across) && shared > 2 * one.size;
}

} // namespace

TextColumns::TextColumns(const std::vector<PageLine>& lines) {
    const std::vector<Block> texts = running_texts(lines);
    for (const Block& text : texts) {
        if (std::ranges::none_of(texts, [&](auto& other) { return stand_side_by_side(text, other); }))
            continue;
        columns_.push_back(text.across);
        down_ = down_.with(text.down);
    }
    columns_ = joined(std::move(columns_));
}

std::size_t TextColumns::column_of(const PageLine& line) const {
    // Columns count from 1, and 0 means that the line is in none. With columns at 50–280 and
    // 310–540 and a size of 10, a line from 310 is in column 2, while a title from 50 to 540
    // reaches past 320 and gets 0.
    if (columns_.size() < 2 || line.baseline < down_.left || line.baseline > down_.right) return 0;
    const Span across = line.across();
    std::size_t column = 0;
    while (column < columns_.size() && across.left >= columns_[column].left - line.size)
        ++column;
    const bool goes_beyond = column < columns_.size() && across.right > columns_[column].left + line.size;
    return goes_beyond ? 0 : std::max<std::size_t>(column, 1);
}

} // namespace zizo
