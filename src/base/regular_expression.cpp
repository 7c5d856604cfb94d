// Regular expressions by ICU.
#include "base/regular_expression.h"

#include "base/log.h"
#include "base/text.h"

#include <fmt/format.h>
#include <unicode/regex.h>
#include <unicode/utext.h>
#include <unicode/utf16.h>

#include <cstdlib>

namespace zizo {

struct RegularExpression::Pattern {
    std::unique_ptr<icu::RegexPattern> compiled;
};

namespace {

// ICU counts in slices of about a millisecond. An honest text needs few of them.
constexpr std::int32_t longest_search = 1000;

// Gives a failure with the place of the error for a bad pattern, so that the caller decides what
// it means.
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

// One search through one text. ICU is by far the fastest on UTF-16, so the text is converted once and the
// places found are counted back into bytes.
class Search {
public:
    // `input_` reads straight from the buffer of `units_`, and the matcher reads from `input_`. So
    // `units_` must not change after this, and the object can't be copied.
    Search(const icu::RegexPattern& pattern, std::string_view text) : text_(text), units_(to_utf16(text)) {
        utext_openUChars(&input_, units_.data(), static_cast<std::int64_t>(units_.size()), &error_);
        matcher_.reset(pattern.matcher(error_));
        matcher_->reset(&input_);
        matcher_->setTimeLimit(longest_search, error_);
    }
    ~Search() { utext_close(&input_); }
    Search(const Search&) = delete;
    Search& operator=(const Search&) = delete;

    // Running out of time gives false, the same as no match.
    bool matches_all() { return matcher_->matches(error_) && U_SUCCESS(error_); }

    // Bytes and units differ beyond ASCII: in "é1" byte 2 is unit 1.
    void start_at_byte(std::size_t byte) {
        next_ = static_cast<std::int64_t>(count_utf16_units(text_.substr(0, byte)));
    }

    bool find_next() {
        // After an empty match at the end `next_` lies past the text. "x*" in "ab" matches empty
        // at 0, 1 and 2, and then 3 stops here.
        if (next_ > static_cast<std::int64_t>(units_.size())) return false;
        // Each search from a place of its own gets the whole time.
        if (!matcher_->find(next_, error_) || U_FAILURE(error_)) return false;
        next_ = matcher_->end64(error_);
        // An empty match would be found at the same place for ever. match() reads the matcher, not
        // `next_`, so moving on already does no harm.
        if (next_ == matcher_->start64(error_)) step_over_character();
        return true;
    }

    // Only after find_next() has returned true: then group 0 is there and may be dereferenced. The
    // groups are views into the caller's text, which has to outlive them.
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
        // A group that took no part has no place: "a(b)?" in "a" leaves group 1 without a value,
        // while a group that matched nothing gets an empty one.
        if (begin < 0) return std::nullopt;
        const std::size_t first = byte_of(static_cast<std::size_t>(begin));
        return text_.substr(first, byte_of(static_cast<std::size_t>(end)) - first);
    }

    // Matches come in the order of the text, so counting goes on from the last place.
    std::size_t byte_of(std::size_t unit) {
        // Every character beyond ASCII takes more bytes than units, so equal sizes mean that both
        // counts agree everywhere.
        if (units_.size() == text_.size()) return unit; // ASCII
        // Groups go back within a match. For "é(a)b" in "éab" the end, unit 3, is counted first,
        // then group 1 begins at unit 1: the count starts over and gives byte 2.
        if (unit < counted_units_) counted_units_ = counted_bytes_ = 0;
        counted_bytes_ += first_utf16_units(text_.substr(counted_bytes_), unit - counted_units_).size();
        counted_units_ = unit;
        return counted_bytes_;
    }

    // A character outside the basic plane takes two units, and the next search must not begin
    // between them.
    void step_over_character() {
        const auto at = static_cast<std::size_t>(next_);
        next_ += at + 1 < units_.size() && U16_IS_LEAD(units_[at]) ? 2 : 1;
    }

    std::string_view text_;
    std::u16string units_;
    std::int64_t next_ = 0;
    // The place counted last: so many units of the text take so many bytes. Both change together.
    std::size_t counted_units_ = 0, counted_bytes_ = 0;
    // Shared by all calls to ICU, which do nothing once it holds a failure. So after a time-out
    // this search finds nothing more.
    UErrorCode error_ = U_ZERO_ERROR;
    UText input_ = UTEXT_INITIALIZER;
    std::unique_ptr<icu::RegexMatcher> matcher_;
};

// "$0" to "$9" stand for groups and "$$" for a dollar. Only one digit counts: "$12" is group 1 and
// then a "2". A group that took no part gives nothing; a number beyond the last group stays as
// written, as does a "$" at the end.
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
        // Steps over the character after the "$", which has been used.
        ++i;
    }
}

} // namespace

// For patterns written in the program, where a bad one ends it. parse() returns the failure
// instead.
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
// Defined here with the moves, because deleting a Pattern needs its full type.
RegularExpression::~RegularExpression() = default;

// Each call makes a Search of its own, so nothing of a search stays in the expression, but the
// text is converted anew each time.
bool RegularExpression::matches_all(std::string_view text) const {
    return Search(*pattern_->compiled, text).matches_all();
}

bool RegularExpression::found_in(std::string_view text) const {
    return Search(*pattern_->compiled, text).find_next();
}

std::optional<RegularExpression::Match> RegularExpression::find(std::string_view text,
                                                                std::size_t from) const {
    // The end itself is allowed, as an empty match can lie there.
    if (from > text.size()) return std::nullopt;
    Search search(*pattern_->compiled, text);
    search.start_at_byte(from);
    if (!search.find_next()) return std::nullopt;
    return search.match();
}

// One Search serves all matches, so the text is converted once. A time-out ends the list, and what
// was found before it stays.
std::vector<RegularExpression::Match> RegularExpression::find_all(std::string_view text) const {
    std::vector<Match> matches;
    Search search(*pattern_->compiled, text);
    while (search.find_next())
        matches.push_back(search.match());
    return matches;
}

// Copies what lies between the matches. "a1b2" with "[0-9]" and "<$0>" becomes "a<1>b<2>", with
// `written` going from 0 to 2 to 4.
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
