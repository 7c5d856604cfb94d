/*
 * Turns the words that the PDF library found on a page into lines whose coordinates no longer
 * depend on how they are turned. lines_of walks the library's flows, blocks and lines; page_line
 * copies each line, while upright turns the boxes of its words. What is drawn before a word is
 * noted last, when all lines of the page are there.
 */
#include "reader/pdf/page_lines.h"

#include "base/text.h"

#include <TextOutputDev.h>

namespace zizo {

namespace {

// Where the letters run from left to right and down, however the page is turned.
struct Upright {
    Span across;
    double baseline;
};

Upright upright(const TextWord& word) {
    double left = 0, top = 0, right = 0, bottom = 0;
    word.getBBox(&left, &top, &right, &bottom);
    // Quarter turns swap or negate the axes so that left stays below right and a lower line has
    // the larger baseline: upside down, a word from 100 to 140 goes from -140 to -100.
    switch (word.getRotation()) {
    case 1:
        return {{top, bottom}, -word.getBaseline()};
    case 2:
        return {{-right, -left}, -word.getBaseline()};
    case 3:
        return {{-bottom, -top}, word.getBaseline()};
    default:
        return {{left, right}, word.getBaseline()};
    }
}

PageLine page_line(const TextLine& line, int block) {
    PageLine found{.turned = line.getWords()->getRotation(), .block = block};
    double blank = std::numeric_limits<double>::max();
    for (const TextWord* word = line.getWords(); word; word = word->getNext()) {
        const auto [across, baseline] = upright(*word);
        if (found.words.empty())
            found.baseline = baseline;
        else
            blank = std::min(blank, across.left - found.words.back().across.right);
        found.size = std::max(found.size, word->getFontSize());
        found.words.push_back({.across = across,
                               .text = letters_of(*word),
                               .is_joined = word->getNext() && !word->hasSpaceAfter(),
                               .drawn_from = word->getCharPos(),
                               .drawn_to = word->getCharPos() + word->getCharLen()});
    }
    // A single word leaves the largest double in blank; as so few words get 0 instead, it never
    // gets out.
    constexpr std::size_t fewest_words = 4;
    for (PageWord& word : found.words)
        word.blank = found.words.size() < fewest_words ? 0 : blank;
    return found;
}

void note_what_is_drawn_before(std::vector<PageLine>& lines) {
    // Sorting pointers leaves the lines in the library's order.
    std::vector<PageWord*> words;
    for (PageLine& line : lines)
        for (PageWord& word : line.words)
            words.push_back(&word);
    std::ranges::sort(words, {}, &PageWord::drawn_from);
    for (std::size_t at = 1; at < words.size(); ++at)
        words[at]->drawn_after = words[at - 1]->drawn_to;
}

} // namespace

std::string letters_of(const TextWord& word) {
    std::string text;
    for (int at = 0; at < word.getLength(); ++at)
        if (const Unicode letter = *word.getChar(at); letter != 0) append_character(text, letter);
    return text;
}

std::vector<PageLine> lines_of(const TextPage& page) {
    std::vector<PageLine> lines;
    // Counts on through all flows, so that no two blocks of a page share a number.
    int number = 0;
    for (const TextFlow* flow = page.getFlows(); flow; flow = flow->getNext())
        for (const TextBlock* block = flow->getBlocks(); block; block = block->getNext(), ++number)
            for (const TextLine* line = block->getLines(); line; line = line->getNext())
                lines.push_back(page_line(*line, number));
    note_what_is_drawn_before(lines);
    return lines;
}

} // namespace zizo
