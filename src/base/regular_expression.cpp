#include "base/regular_expression.h"

#include "base/log.h"

#include <fmt/format.h>
#include <unicode/regex.h>
#include <unicode/utext.h>

#include <cstdlib>

namespace zizo {

struct RegularExpression::Pattern {
    std::unique_ptr<icu::RegexPattern> compiled;
};

namespace {

// ICU counts in slices of about a millisecond. An honest text needs few of them.
constexpr std::int32_t longest_search = 1000;

Result<std::unique_ptr<icu::RegexPattern>> compile(std::string_view pattern,
                                                   RegularExpression::Case letters) {
    // Only "\n" ends a line: a file's text may hold every other separator within one.
    std::uint32_t flags = UREGEX_UNIX_LINES;
    if (letters == RegularExpression::Case::ignored) flags |= UREGEX_CASE_INSENSITIVE;
    const auto text =
        icu::UnicodeString::fromUTF8({pattern.data(), static_cast<std::int32_t>(pattern.size())});
    UParseError place{};
    UErrorCode error = U_ZERO_ERROR;
    std::unique_ptr<icu::RegexPattern> compiled(icu::RegexPattern::compile(text, flags, place, error));
    if (U_FAILURE(error)) {
        return fail(
            fmt::format("Invalid regular expression at character {}: {}", place.offset, u_errorName(error)));
    }
    return compiled;
}

// One search through one text, in UTF-8 as it stands: positions are bytes and nothing is copied.
class Search {
public:
    Search(const icu::RegexPattern& pattern, std::string_view text)
        : text_(text), matcher_(pattern.matcher(error_)) {
        utext_openUTF8(&input_, text.empty() ? "" : text.data(), static_cast<std::int64_t>(text.size()),
                       &error_);
        matcher_->reset(&input_);
        matcher_->setTimeLimit(longest_search, error_);
    }
    ~Search() { utext_close(&input_); }
    Search(const Search&) = delete;
    Search& operator=(const Search&) = delete;

    bool matches_all() { return matcher_->matches(error_) && U_SUCCESS(error_); }
    bool next() { return U_SUCCESS(error_) && matcher_->find(error_) && U_SUCCESS(error_); }
    bool next_from(std::size_t from) {
        return matcher_->find(static_cast<std::int64_t>(from), error_) && U_SUCCESS(error_);
    }

    RegularExpression::Match match() {
        RegularExpression::Match found;
        const int groups = matcher_->groupCount();
        found.groups.reserve(static_cast<std::size_t>(groups) + 1);
        for (int number = 0; number <= groups; ++number)
            found.groups.push_back(group(number));
        found.begin = static_cast<std::size_t>(found.groups[0]->data() - text_.data());
        found.end = found.begin + found.groups[0]->size();
        return found;
    }

private:
    std::optional<std::string_view> group(int number) {
        const std::int64_t begin = matcher_->start64(number, error_), end = matcher_->end64(number, error_);
        if (begin < 0) return std::nullopt;
        return text_.substr(static_cast<std::size_t>(begin), static_cast<std::size_t>(end - begin));
    }

    std::string_view text_;
    UErrorCode error_ = U_ZERO_ERROR;
    UText input_ = UTEXT_INITIALIZER;
    std::unique_ptr<icu::RegexMatcher> matcher_;
};

void append_replacement(std::string& text, std::string_view replacement,
                        const RegularExpression::Match& match) {
    for (std::size_t i = 0; i < replacement.size(); ++i) {
        const char next = replacement[i] == '$' && i + 1 < replacement.size() ? replacement[i + 1] : '\0';
        const auto group = static_cast<std::size_t>(next - '0');
        if (next == '$')
            text += '$';
        else if (next >= '0' && next <= '9' && group < match.groups.size())
            text += match.groups[group].value_or("");
        else {
            text += replacement[i];
            continue;
        }
        ++i;
    }
}

} // namespace

RegularExpression::RegularExpression(std::string_view pattern, Case letters)
    : pattern_(std::make_unique<Pattern>()) {
    auto compiled = compile(pattern, letters);
    if (!compiled) {
        log("base", fmt::format("{} in {}", compiled.error().sentence, pattern));
        std::abort(); // one of our own patterns is wrong: no test has ever run it
    }
    pattern_->compiled = std::move(*compiled);
}

Result<RegularExpression> RegularExpression::parse(std::string_view pattern, Case letters) {
    return RegularExpression(std::make_unique<Pattern>(TRY(compile(pattern, letters))));
}

RegularExpression::RegularExpression(std::unique_ptr<Pattern> pattern) : pattern_(std::move(pattern)) {}
RegularExpression::RegularExpression(RegularExpression&&) noexcept = default;
RegularExpression& RegularExpression::operator=(RegularExpression&&) noexcept = default;
RegularExpression::~RegularExpression() = default;

bool RegularExpression::matches_all(std::string_view text) const {
    return Search(*pattern_->compiled, text).matches_all();
}

bool RegularExpression::found_in(std::string_view text) const {
    return Search(*pattern_->compiled, text).next();
}

std::optional<RegularExpression::Match> RegularExpression::find(std::string_view text,
                                                                std::size_t from) const {
    Search search(*pattern_->compiled, text);
    if (from > text.size() || !search.next_from(from)) return std::nullopt;
    return search.match();
}

std::vector<RegularExpression::Match> RegularExpression::find_all(std::string_view text) const {
    std::vector<Match> matches;
    Search search(*pattern_->compiled, text);
    while (search.next())
        matches.push_back(search.match());
    return matches;
}

std::string RegularExpression::replace_all(std::string_view text, std::string_view replacement) const {
    std::string changed;
    std::size_t written = 0;
    for (const Match& match : find_all(text)) {
        changed += text.substr(written, match.begin - written);
        append_replacement(changed, replacement, match);
        written = match.end;
    }
    return changed += text.substr(written);
}

} // namespace zizo
