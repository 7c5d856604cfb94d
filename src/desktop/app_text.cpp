#include "desktop/app_text.h"

#include "base/regular_expression.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <span>
#include <vector>

namespace zizo {

namespace {

// Pages that understand Markdown themselves.
constexpr std::string_view markdown_places[] = {
    "github",         "gitlab",     "bitbucket",    "discord",    "stack overflow",
    "stack exchange", "super user", "server fault", "ask ubuntu", "dev community",
    "hackmd",         "obsidian",   "linear"};

// List marks, quotes and rules are signs of Markdown only beside one of these: people write them too.
bool has_markdown(std::string_view text) {
    static const RegularExpression strong(
        R"((?dm)\*\*[^*\n]+\*\*|^\s{0,3}#{1,6}\s|\[[^\]\n]+\]\(https?:|^\s*```)");
    return strong.found_in(text);
}

std::string strip_inline_markdown(std::string_view line) {
    static const RegularExpression image(R"(!\[([^\]]*)\]\([^)]*\))"),
        bare_link(R"(\[\s*(https?:[^\]\s]+)\s*\]\(\1\))"), link(R"(\[([^\]]+)\]\((https?:[^)\s]+)\))"),
        code(R"(`([^`]+)`)"), strong_emphasis(R"(\*\*\*([^*]+)\*\*\*)"), strong(R"(\*\*([^*]+)\*\*)"),
        underlined(R"(__([^_]+)__)"), struck(R"(~~([^~]+)~~)");
    // Only around whole words: "2 * 3 * 4" and "file_name_here" stay.
    static const RegularExpression emphasis(
        R"((?<![^\p{White_Space}(])\*([^\p{White_Space}*][^*\n]*)\*(?=[\p{White_Space}).,!?:;]|\z))"),
        underlined_emphasis(
            R"((?<![^\p{White_Space}(])_([^\p{White_Space}_][^_\n]*)_(?=[\p{White_Space}).,!?:;]|\z))");
    std::string text = bare_link.replace_all(image.replace_all(line, "$1"), "$1");
    text = link.replace_all(text, "$1 ($2)");
    for (const RegularExpression* pattern :
         {&code, &strong_emphasis, &strong, &underlined, &emphasis, &underlined_emphasis, &struck})
        text = pattern->replace_all(text, "$1");
    return text;
}

// Writes a Markdown text line by line as plain text. What was written as a number stays that number, and
// every line break stays.
class PlainText {
public:
    explicit PlainText(std::vector<std::string_view> lines) : lines_(std::move(lines)) { count_items(); }

    std::string write() {
        while (at_ < lines_.size()) {
            code() || blank() || heading() || rule() || table() || list() || quote() || paragraph();
        }
        return join(output_, "\n");
    }

private:
    using Match = RegularExpression::Match;

    std::string_view line() const { return lines_[at_]; }
    static std::string_view group(const Match& match, std::size_t number) {
        return match.groups[number].value_or(std::string_view());
    }
    void add(std::string line) { output_.push_back(std::move(line)); }
    void add_gap() {
        if (!output_.empty() && !output_.back().empty()) add("");
    }

    static const RegularExpression& fence() {
        static const RegularExpression pattern(R"((?d)^\s*```)");
        return pattern;
    }
    static const RegularExpression& rule_line() {
        static const RegularExpression pattern(R"((?d)^\s*(?:-{3,}|\*{3,}|_{3,})\s*$)");
        return pattern;
    }

    bool code() {
        if (!fence().found_in(line())) return false;
        for (++at_; at_ < lines_.size() && !fence().found_in(line()); ++at_)
            add(std::string(line()));
        if (at_ < lines_.size()) ++at_;
        return true;
    }

    bool blank() {
        if (!is_blank(line())) return false;
        add("");
        ++at_;
        return true;
    }

    bool heading() {
        static const RegularExpression pattern(R"((?d)^\s{0,3}(#{1,6})\s+(.*?)\s*#*\s*$)");
        const auto match = pattern.find(line());
        if (!match) return false;
        add(strip_inline_markdown(group(*match, 2)));
        ++at_;
        return true;
    }

    bool rule() {
        if (!rule_line().found_in(line())) return false;
        ++at_;
        const bool gap_follows = at_ < lines_.size() && is_blank(line());
        if (!gap_follows)
            add_gap();
        else if (!output_.empty() && output_.back().empty())
            ++at_;
        return true;
    }

    bool table() {
        static const RegularExpression row(R"((?d)^\s*\|.+\|\s*$)");
        if (!row.found_in(line())) return false;
        for (; at_ < lines_.size() && row.found_in(line()); ++at_) {
            const std::vector<std::string_view> cells = cells_of(line());
            if (!separates_header(cells)) add(table_line(cells));
        }
        return true;
    }

    static std::vector<std::string_view> cells_of(std::string_view row) {
        row = trim(row);
        if (row.starts_with('|')) row.remove_prefix(1);
        if (row.ends_with('|')) row.remove_suffix(1);
        std::vector<std::string_view> cells = split(row, "|");
        for (std::string_view& cell : cells)
            cell = trim(cell);
        return cells;
    }

    static bool separates_header(std::span<const std::string_view> cells) {
        static const RegularExpression dashes(R"(^:?-{2,}:?$)");
        return std::ranges::all_of(cells, [](std::string_view cell) { return dashes.found_in(cell); });
    }

    static std::string table_line(std::span<const std::string_view> cells) {
        std::vector<std::string> texts;
        for (std::string_view cell : cells)
            texts.push_back(strip_inline_markdown(cell));
        return join(texts, " | ");
    }

    static const RegularExpression& item() {
        static const RegularExpression pattern(R"((?d)^(\s*)([-*+]|\d+[.)])\s+(.*)$)");
        return pattern;
    }
    static std::size_t level_of(const Match& item) {
        const std::string indentation = zizo::replace_all(std::string(group(item, 1)), "\t", "    ");
        return std::min<std::size_t>(count_characters(indentation) / 2, 3);
    }

    bool list() {
        const auto match = item().find(line());
        if (!match) return false;
        const std::string_view written = group(*match, 2);
        std::string marker(written);
        if (const auto counted = numbers_.find(at_); counted != numbers_.end())
            marker = fmt::format("{}.", counted->second);
        else if (written.size() == 1 && !is_signature())
            marker = "•";
        add(std::string(level_of(*match) * 2, ' ') + marker + " " + strip_inline_markdown(group(*match, 3)));
        ++at_;
        return true;
    }

    // "- J." at the end of a letter.
    bool is_signature() const {
        const bool follows_item = at_ > 0 && item().found_in(lines_[at_ - 1]);
        return line().starts_with("- ") && !follows_item &&
               std::all_of(lines_.begin() + std::ptrdiff_t(at_) + 1, lines_.end(), is_blank);
    }

    // Where every item is written as "1.", the reader is meant to see them counted.
    void count_items() {
        std::vector<std::size_t> items;
        bool all_ones = true;
        const auto end_list = [&] {
            for (std::size_t i = 0; all_ones && items.size() > 1 && i < items.size(); ++i)
                numbers_[items[i]] = i + 1;
            items.clear();
            all_ones = true;
        };
        for (std::size_t place = 0; place < lines_.size(); ++place) {
            const auto match = item().find(lines_[place]);
            const bool is_part_of_item = is_blank(lines_[place]) || lines_[place].starts_with("  ");
            if (match && level_of(*match) == 0 && group(*match, 2).size() > 1) {
                items.push_back(place);
                all_ones &= group(*match, 2) == "1.";
            } else if (!is_part_of_item) {
                end_list();
            }
        }
        end_list();
    }

    bool quote() {
        static const RegularExpression quoted(R"((?d)^\s*>\s?(.*)$)");
        auto match = quoted.find(line());
        if (!match) return false;
        while (match) {
            const std::string text = strip_inline_markdown(group(*match, 1));
            add(text.empty() ? "" : "“" + text + "”");
            match.reset();
            if (++at_ < lines_.size()) match = quoted.find(line());
        }
        return true;
    }

    // At least the present line: one that looks like a block but is none stands for itself.
    bool paragraph() {
        static const RegularExpression other_block(R"((?d)^\s*(```|#{1,6}\s|[-*+]\s|\d+[.)]\s|>|\|))");
        do
            add(strip_inline_markdown(lines_[at_++]));
        while (at_ < lines_.size() && !is_blank(line()) && !other_block.found_in(line()) &&
               !rule_line().found_in(line()));
        return true;
    }

    std::vector<std::string_view> lines_;
    std::map<std::size_t, std::size_t> numbers_; // of the lines that are counted
    std::size_t at_ = 0;
    std::vector<std::string> output_;
};

} // namespace

bool looks_like_code(std::string_view text) {
    text = trim(text);
    constexpr std::string_view inside[] = {"{\n", "};", "=>", "</", "\n    ", "\n\t"};
    constexpr std::string_view at_start[] = {"def ", "fn ",       "import ", "#include", "const ",
                                             "let ", "function ", "class ",  "SELECT ",  "select ",
                                             "<?",   "#!",        "using ",  "package "};
    if (std::ranges::any_of(inside, [&](std::string_view sign) { return text.contains(sign); })) return true;
    return std::ranges::any_of(at_start, [&](std::string_view sign) { return text.starts_with(sign); });
}

std::optional<std::string> format_text_for_app(std::string_view text, AppKind kind,
                                               std::string_view window_title) {
    if (kind == AppKind::editor || kind == AppKind::terminal) return std::nullopt;
    const std::string title = lower_case(window_title);
    if (std::ranges::any_of(markdown_places, [&](std::string_view place) { return title.contains(place); }))
        return std::nullopt;
    if (count_characters(text) < 3 || !has_markdown(text)) return std::nullopt;

    const std::string with_line_feeds = replace_all(replace_all(std::string(text), "\r\n", "\n"), "\r", "\n");
    std::string plain = PlainText(split(with_line_feeds, "\n")).write();
    if (plain == text) return std::nullopt;
    return plain;
}

} // namespace zizo
