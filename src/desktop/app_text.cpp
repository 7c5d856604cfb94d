/*
 * Rewrites text with Markdown signs as plain text, for programs that would show those signs as
 * they are. format_text_for_app first turns away the cases where the text goes in unchanged, by
 * kind of program, window title, length and the lack of a clear sign. What is left gets uniform
 * line breaks and goes through plain_text line by line, which carries two things along: whether it
 * is inside a code block, and the count of items written as "1.". Outside code, the words of each
 * line also pass through strip_inline_markdown.
 */
#include "desktop/app_text.h"

#include "base/regular_expression.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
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
    // One of four signs is enough: a pair of double stars within a line, a heading, a link to a
    // web address, or a code fence. With m in the flags, ^ matches at the start of every line and
    // not only of the text.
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
    // Images go first, as the link pattern would also match the part behind their "!" and leave
    // that sign standing. A link whose words are its own address goes before the others, or the
    // address would be written twice.
    std::string text = bare_link.replace_all(image.replace_all(line, "$1"), "$1");
    text = link.replace_all(text, "$1 ($2)");
    // The longer star marks come before the shorter ones. In "x***a***y", strong alone would leave
    // "x*a*y", and emphasis takes no star inside a word.
    for (const RegularExpression* pattern :
         {&code, &strong_emphasis, &strong, &underlined, &emphasis, &underlined_emphasis, &struck})
        text = pattern->replace_all(text, "$1");
    return text;
}

using Lines = std::vector<std::string_view>;
using Match = RegularExpression::Match;

// A group that took no part in the match reads as empty. The number must be one that the pattern
// has, as the index isn't checked.
std::string_view group(const Match& match, std::size_t number) {
    return match.groups[number].value_or(std::string_view());
}

// Groups: 1 the indentation, 2 the mark, 3 the words. White space must follow the mark, so "-5"
// and "3.14 m" are no items.
std::optional<Match> list_item(std::string_view line) {
    static const RegularExpression pattern(R"((?d)^(\s*)([-*+]|\d+[.)])\s+(.*)$)");
    return pattern.find(line);
}

// Two columns make a level and a tab counts as four, with 3 as the deepest: five spaces give 2,
// two tabs give 4 and so 3.
std::size_t level_of(const Match& item) {
    const std::string indentation = replace_all(std::string(group(item, 1)), "\t", "    ");
    return std::min<std::size_t>(count_characters(indentation) / 2, 3);
}

// "- J." at the end of a letter.
bool is_signature(const Lines& lines, std::size_t place) {
    // A dash right below another item belongs to that list. Otherwise only blank lines may follow,
    // or none.
    const bool follows_item = place > 0 && list_item(lines[place - 1]);
    return lines[place].starts_with("- ") && !follows_item &&
           std::all_of(lines.begin() + std::ptrdiff_t(place) + 1, lines.end(), is_blank);
}

// None: it only parts the header from the rest.
std::optional<std::string> table_row(std::string_view inner) {
    static const RegularExpression dashes(R"(^:?-{2,}:?$)");
    std::vector<std::string> texts;
    // Stays true only while every cell consists of dashes: "---|:--:" gives none, but "a|--" is a
    // row, and so is one with a single "-" in a cell.
    bool parts_header = true;
    for (const std::string_view cell : split(inner, "|")) {
        parts_header &= dashes.found_in(trim(cell));
        texts.push_back(strip_inline_markdown(trim(cell)));
    }
    return parts_header ? std::nullopt : std::optional(join(texts, " | "));
}

// What was written as a number stays that number, and every line break stays.
std::string plain_text(const Lines& lines) {
    static const RegularExpression fence(R"((?d)^\s*```)"), heading(R"((?d)^\s{0,3}#{1,6}\s+(.*?)\s*#*\s*$)"),
        rule(R"((?d)^\s*(?:-{3,}|\*{3,}|_{3,})\s*$)"), row(R"((?d)^\s*\|(.+)\|\s*$)"),
        quoted(R"((?d)^\s*>\s?(.*)$)");
    std::vector<std::string> output;
    bool is_code = false;
    int ones = 0; // where every item is written as "1.", the reader is meant to see them counted
    for (std::size_t place = 0; place < lines.size(); ++place) {
        const std::string_view line = lines[place];
        const auto item = list_item(line);
        const bool is_part_of_item = is_blank(line) || line.starts_with("  ") || line.starts_with('\t');
        // Blank and indented lines leave the count alone, so "1. a", an empty line and "1. b"
        // become 1 and 2. Any other line sets it back to 0, also an item with another number,
        // which then keeps its own.
        if (!is_part_of_item) ones = item && group(*item, 2) == "1." ? ones + 1 : 0;
        // Tested before the code branch, or the closing fence would be copied as code and the
        // block would never end. The fences themselves leave no line.
        if (fence.found_in(line)) {
            is_code = !is_code;
        } else if (is_code || is_blank(line)) {
            output.emplace_back(is_code ? line : "");
        } else if (const auto title = heading.find(line)) {
            output.push_back(strip_inline_markdown(group(*title, 1)));
        } else if (rule.found_in(line)) { // one gap is left of it
            // A gap on one side is enough, and with none an empty line is added. With one on both
            // sides the next line is skipped: "a", "", "---", "", "b" becomes "a", "", "b".
            const bool follows_gap = output.empty() || output.back().empty();
            const bool gap_follows = place + 1 < lines.size() && is_blank(lines[place + 1]);
            if (!follows_gap && !gap_follows) output.emplace_back();
            if (follows_gap && gap_follows && !output.empty()) ++place;
        } else if (const auto cells = row.find(line)) {
            if (auto told = table_row(group(*cells, 1))) output.push_back(std::move(*told));
        } else if (item) {
            std::string mark(group(*item, 2));
            if (!is_part_of_item && ones > 0) mark = fmt::format("{}.", ones);
            // Only "-", "*" and "+" are one byte long; a number has at least its digit and a dot
            // or bracket. A signature keeps its dash.
            if (mark.size() == 1 && !is_signature(lines, place)) mark = "•";
            output.push_back(std::string(level_of(*item) * 2, ' ') + mark + " " +
                             strip_inline_markdown(group(*item, 3)));
        } else if (const auto quote = quoted.find(line)) {
            // Each quoted line gets its own pair of quotation marks. An empty one becomes an empty
            // line, not an empty pair.
            const std::string said = strip_inline_markdown(group(*quote, 1));
            output.push_back(said.empty() ? "" : "“" + said + "”");
        } else {
            output.push_back(strip_inline_markdown(line));
        }
    }
    return join(output, "\n");
}

} // namespace

bool looks_like_code(std::string_view text) {
    // Without the white space around it, a text can be told by its first word, and an indentation
    // counts only from its second line on.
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
    // The places are compared in lower case, so new entries in that list must be written so.
    const std::string title = lower_case(window_title);
    if (std::ranges::any_of(markdown_places, [&](std::string_view place) { return title.contains(place); }))
        return std::nullopt;
    if (count_characters(text) < 3 || !has_markdown(text)) return std::nullopt;

    // The pairs go first; the other way round each "\r\n" would become two line breaks. This
    // string must outlive the lines, which are views into it.
    const std::string with_line_feeds = replace_all(replace_all(std::string(text), "\r\n", "\n"), "\r", "\n");
    std::string plain = plain_text(split(with_line_feeds, "\n"));
    if (plain == text) return std::nullopt;
    return plain;
}

} // namespace zizo
