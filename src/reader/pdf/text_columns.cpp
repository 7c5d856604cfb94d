#include "reader/pdf/text_columns.h"

#include <map>

namespace zizo {

namespace {

struct Block {
    Span across;
    double top = 0, bottom = 0, size = 0;
    std::vector<const PageLine*> lines{};

    void add(const PageLine& line) {
        const Span now = line.across();
        across =
            lines.empty() ? now : Span{std::min(across.left, now.left), std::max(across.right, now.right)};
        top = lines.empty() ? line.baseline - line.size : std::min(top, line.baseline - line.size);
        bottom = lines.empty() ? line.baseline : std::max(bottom, line.baseline);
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
    const double shared = std::min(one.bottom, other.bottom) - std::max(one.top, other.top);
    return !one.across.meets(other.across) && shared > 2 * one.size;
}

} // namespace

TextColumns::TextColumns(const std::vector<PageLine>& lines) {
    std::vector<Block> texts = running_texts(lines);
    std::erase_if(texts, [all = texts](const Block& text) {
        return std::ranges::none_of(all, [&](const Block& other) { return stand_side_by_side(text, other); });
    });
    if (texts.empty()) return;
    top_ = std::ranges::min(texts, {}, &Block::top).top;
    bottom_ = std::ranges::max(texts, {}, &Block::bottom).bottom;
    std::ranges::sort(texts, {}, [](const Block& text) { return text.across.left; });
    for (const Block& text : texts)
        if (!columns_.empty() && columns_.back().meets(text.across))
            columns_.back().right = std::max(columns_.back().right, text.across.right);
        else
            columns_.push_back(text.across);
}

std::size_t TextColumns::column_of(const PageLine& line) const {
    if (columns_.size() < 2 || line.baseline < top_ || line.baseline > bottom_) return 0;
    const Span across = line.across();
    std::size_t column = 0;
    while (column < columns_.size() && across.left >= columns_[column].left - line.size)
        ++column;
    const bool goes_beyond = column < columns_.size() && across.right > columns_[column].left + line.size;
    return goes_beyond ? 0 : std::max<std::size_t>(column, 1);
}

} // namespace zizo
