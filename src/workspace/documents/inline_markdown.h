#pragma once

#include <string>
#include <vector>

namespace zizo {

struct Emphasis {
    bool bold = false, italic = false, code = false;
};

struct MarkdownPiece {
    std::u32string text;
    Emphasis emphasis;
};

// One line with `**bold**`, `*italic*`, `_italic_` and `code`. A mark opens only before and closes only after
// a character that is no space. One without a partner is text: "2 * 3 m", a star for a footnote, a line to
// sign on.
std::vector<MarkdownPiece> read_inline_markdown(const std::u32string& line, Emphasis around = {});

} // namespace zizo
