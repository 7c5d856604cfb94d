#pragma once

#include "base/text.h"
#include "platform/accessibility.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

namespace zizo {

// What the control with the keyboard holds, as its program tells it to screen readers. From any thread.
class FieldText {
public:
    struct Letter {
        std::int32_t from = 0,
                     to = 0; // in the element that its line stands in; for one of a link, all of that
    };
    struct Line {
        std::string text;                   // with plain blanks
        std::size_t from = 0, to = 0;       // what of it is selected, in characters
        std::optional<std::size_t> caret{}; // where one writes in it, if that is here
        ElementReference element{};
        std::vector<Letter> letters{};
        std::int32_t end = 0; // in the element
        // By another paragraph within the same element: what is selected up to there takes the line end
        // along.
        bool is_ended_by_part = false;

        bool has_selected_text() const { return to > 0 && !is_blank(text); }
    };

    virtual ~FieldText() = default;
    // None: the program doesn't tell them, or there are very many.
    virtual std::vector<Line> lines(std::stop_token stop = {}) = 0;
    // In place of what is selected. False: the program hasn't done it.
    virtual bool select(const Line& line, std::size_t from, std::size_t to, std::stop_token stop = {}) = 0;

    // Both without reading all of it. None: the program doesn't tell.
    virtual std::optional<bool> has_selection(std::stop_token stop = {}) = 0;
    virtual std::optional<std::string> line_before_caret(std::stop_token stop = {}) = 0;

    // Where one writes in the element with the keyboard, which in a document is a paragraph.
    struct Caret {
        ElementReference element{};
        std::int64_t place = -1; // as its program counts, so it means something only there

        bool operator==(const Caret&) const = default;
    };
    virtual Caret caret(std::stop_token stop = {}) = 0;
    virtual bool put_caret(std::int64_t place, std::stop_token stop = {}) = 0;
    // A document's paragraph in a table, a footnote, a header or a comment, where the keys that lead to the
    // beginning and the end of all mean other places.
    virtual bool is_beside_text(std::stop_token) { return false; }
};

} // namespace zizo
