#pragma once

#include <algorithm>
#include <limits>
#include <string>
#include <vector>

// Where the letters of a page stand, in points: to the right, and down, however the page is turned.
namespace zizo {

struct Span {
    double left = 0, right = 0;

    double width() const { return right - left; }
    bool meets(const Span& other) const {
        constexpr double touch = 0.5;
        return std::min(right, other.right) - std::max(left, other.left) > touch;
    }
    Span with(const Span& other) const { return {std::min(left, other.left), std::max(right, other.right)}; }
};
inline constexpr double far_away = std::numeric_limits<double>::max();
inline constexpr Span no_span{far_away, -far_away};

// Those that meet are one. From the left.
inline std::vector<Span> joined(std::vector<Span> spans) {
    std::ranges::sort(spans, {}, &Span::left);
    std::vector<Span> all;
    for (const Span& span : spans)
        if (!all.empty() && all.back().meets(span))
            all.back() = all.back().with(span);
        else
            all.push_back(span);
    return all;
}

struct PageWord {
    Span across{};
    std::string text{};
    double blank = 0; // the narrowest in its line, which may be stretched to the margin; 0 where few tell
    bool is_joined = false; // to the next word, which only has another font
    int drawn = 0;          // its place among the words in the order in which the page draws them
    int blanks_before = 0;  // that the page draws right before it, in bytes
};

struct PageLine {
    double baseline = 0, size = 0;
    int turned = 0; // by so many quarters
    int block = 0;  // of running text, as far as the library can tell
    std::vector<PageWord> words{};

    Span across() const { return {words.front().across.left, words.back().across.right}; }
};

} // namespace zizo
