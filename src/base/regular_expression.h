#pragma once

#include "base/result.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// A pattern that knows Unicode. Only "\n" ends a line; "^" and "$" mean the ends of the text, or with (?m) of
// each line, and "$" also stands before a last "\n". Keep a pattern that is used again: building one costs
// more than a search. Matching is safe from several threads at once and gives up (no match) when a hostile
// text would take too long.
class RegularExpression {
public:
    struct Match {
        std::size_t begin = 0, end = 0;                      // bytes in the text
        std::vector<std::optional<std::string_view>> groups; // 0 is the whole match
    };
    enum class Case { matters, ignored };

    explicit RegularExpression(std::string_view pattern,
                               Case letters = Case::matters); // one of our own patterns
    static Result<RegularExpression> parse(std::string_view pattern,
                                           Case letters = Case::matters); // a user's
    RegularExpression(RegularExpression&&) noexcept;
    RegularExpression& operator=(RegularExpression&&) noexcept;
    ~RegularExpression();

    bool matches_all(std::string_view text) const;
    bool found_in(std::string_view text) const;
    std::optional<Match> find(std::string_view text, std::size_t from = 0) const;
    std::vector<Match> find_all(std::string_view text) const;
    std::string replace_all(std::string_view text, std::string_view replacement) const; // $1 is a group

private:
    struct Pattern;
    explicit RegularExpression(std::unique_ptr<Pattern>);
    std::unique_ptr<Pattern> pattern_;
};

} // namespace zizo
