/*
 * Splits one line of Markdown into pieces of equal emphasis, without the signs that made it. Marks
 * goes through the line once and collects the opening and closing signs that found a partner.
 * read_inline_markdown() then walks over them in order, cutting the text between them and
 * switching bold, italic and code on and off. Signs without a partner are never collected and so
 * remain in the text.
 */
#include "workspace/documents/inline_markdown.h"

#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

struct Mark {
    enum class Kind { bold, italic, code } kind;
    bool opens;
    // Position and length of the signs themselves, counted in characters of the line: 2 for bold,
    // 1 for italic, and for code as many backticks as the run has.
    std::size_t at, length;
};

class Marks {
public:
    // Works on whole runs of equal characters, so "**" is seen as one run and not as two signs.
    // The line is kept by reference and must outlive this object.
    explicit Marks(const std::u32string& line) : line_(line) {
        for (std::size_t at = 0; at < line_.size();) {
            const std::size_t length = length_of_run(at);
            if (line_[at] == '`') {
                at = read_code(at, length);
                continue;
            }
            if (line_[at] == '*' || line_[at] == '_') read_emphasis(at, length);
            at += length;
        }
        // Pairs are added when they close, an inner one before the outer one. No two marks share a
        // position, so sorting by it gives one clear order.
        std::ranges::sort(paired_, {}, &Mark::at);
    }
    const std::vector<Mark>& in_order() const { return paired_; }

private:
    std::size_t length_of_run(std::size_t begin) const {
        // A run that reaches the end of the line makes the search return npos, which min() turns
        // into the line's size.
        return std::min(line_.find_first_not_of(line_[begin], begin), line_.size()) - begin;
    }

    // Returns where to read on.
    std::size_t read_code(std::size_t begin, std::size_t length) {
        // Code ends at a run of exactly as many backticks. In "``a`b``" the single one at 3 is
        // passed over and the pair at 5 closes. Since reading goes on behind it, asterisks within
        // code stay text.
        for (std::size_t at = line_.find('`', begin + length); at != line_.npos; at = line_.find('`', at)) {
            const std::size_t found = length_of_run(at);
            if (found == length) {
                pair({Mark::Kind::code, true, begin, length}, at);
                return at + length;
            }
            at += found;
        }
        // No partner: the backticks stay text, and what follows them is read for emphasis as
        // usual.
        return begin + length;
    }

    void read_emphasis(std::size_t at, std::size_t length) {
        // The ends of the line count as white space, so a run at the start can't close and one at
        // the end can't open.
        const char32_t before = at > 0 ? line_[at - 1] : U' ';
        const char32_t after = at + length < line_.size() ? line_[at + length] : U' ';
        const bool is_underscore = line_[at] == '_';
        const auto is_digit = [](char32_t letter) { return letter >= '0' && letter <= '9'; };
        // Longer runs stay as they are, and so does a sign between two digits, as in "2*3*4".
        if (length > (is_underscore ? 1 : 3) || (is_digit(before) && is_digit(after))) return;

        bool opens = !is_white_space(after), closes = !is_white_space(before);
        if (is_underscore) { // snake_case
            opens = opens && !is_letter_or_digit(before);
            closes = closes && !is_letter_or_digit(after);
        }
        const std::size_t end = at + length;
        while (closes && at < end) {
            const auto opening = std::find_if(open_.rbegin(), open_.rend(), [&](const Mark& mark) {
                // The search goes from the latest opening back. It must be the same sign and fit
                // into what is left of this run, so "*" can't close "**".
                return line_[mark.at] == line_[at] && mark.length <= end - at;
            });
            if (opening == open_.rend()) break;
            const Mark found = *opening;
            // std::next(opening).base() points at the found mark itself, so it goes along with
            // everything opened after it. Pairs therefore nest and never cross.
            open_.erase(std::next(opening).base(), open_.end()); // what was opened within has no partner
            pair(found, at);
            at += found.length;
        }
        if (!opens || at == end) return;
        // A run of three opens bold with its first two signs and italic with the last. The later
        // one is found first, so "***a***" closes italic at 4 and then bold at 5.
        if (end - at > 1) open_.push_back({Mark::Kind::bold, true, at, 2});
        if ((end - at) % 2 == 1) open_.push_back({Mark::Kind::italic, true, end - 1, 1});
    }

    void pair(const Mark& opening, std::size_t closing) {
        paired_.push_back(opening);
        paired_.push_back({opening.kind, false, closing, opening.length});
    }

    const std::u32string& line_;
    std::vector<Mark> open_, paired_;
};

} // namespace

std::vector<MarkdownPiece> read_inline_markdown(const std::u32string& line, Emphasis around) {
    std::vector<MarkdownPiece> pieces;
    std::size_t begin = 0;
    Emphasis now = around;
    const auto add_until = [&](std::size_t end) {
        // Adjacent marks leave nothing between them, and no empty piece is made.
        if (end > begin) pieces.push_back({line.substr(begin, end - begin), now});
    };
    const Marks marks(line);
    for (const Mark& mark : marks.in_order()) {
        add_until(mark.at);
        begin = mark.at + mark.length;
        // A closing mark returns to what surrounds the line, so in a bold heading the text behind
        // "**a**" stays bold.
        if (mark.kind == Mark::Kind::bold) now.bold = mark.opens || around.bold;
        if (mark.kind == Mark::Kind::italic) now.italic = mark.opens || around.italic;
        if (mark.kind == Mark::Kind::code) now.code = mark.opens;
    }
    // The text behind the last mark, or the whole line when there is none.
    add_until(line.size());
    return pieces;
}

} // namespace zizo
