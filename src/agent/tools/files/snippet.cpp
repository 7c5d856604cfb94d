/*
 * Finds a snippet in a text although the two may differ in ways a model can't see, and puts the
 * replacement in without touching what it leaves the same. replace_snippet tries an exact match,
 * then one that overlooks line ends, then one that overlooks typographic signs and blanks too. For
 * the last two, text and snippet are brought to a plain form, searched there, and the places are
 * led back to the original bytes.
 */
#include "agent/tools/files/snippet.h"

#include "base/regular_expression.h"
#include "base/text.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace zizo {

namespace {

constexpr std::string_view windows_end = "\r\n", unix_end = "\n", blanks = " \t";

// Places don't overlap. The wanted text must not be empty, as the search moves on by its length.
std::size_t count_occurrences(std::string_view text, std::string_view wanted) {
    std::size_t count = 0;
    for (std::size_t at = text.find(wanted); at != std::string_view::npos;
         at = text.find(wanted, at + wanted.size()))
        ++count;
    return count;
}

// ---- What differs without being seen

bool is_ascii(char32_t sign) { return sign < 0x80; }

// The second includes the first: the carriage return of a line end is dropped in both.
enum class Unseen { line_ends, signs_and_blanks };

// A plain text with the way back to its original. Places are noted in ascending order, one for
// each missing byte, which the binary search relies on.
struct Plain {
    std::string text{};
    std::vector<std::size_t> shortened{}; // places in it where a byte is missing

    // Adds the bytes dropped before that place, but not those at it. "a\r\nb" becomes "a\nb" with
    // 1 noted: place 1 leads to the carriage return at 1, and place 2 to the b at 3.
    std::size_t original(std::size_t at) const {
        return at + (std::ranges::lower_bound(shortened, at) - shortened.begin());
    }
};

Plain make_plain(std::string_view text, Unseen unseen) {
    Plain plain;
    for (std::size_t at = 0; at < text.size();) {
        const std::string_view rest = text.substr(at);
        std::size_t taken = 1;
        std::string_view kept = rest.substr(0, 1);
        char on_keyboard;
        if (rest.starts_with(windows_end)) {
            kept = "";
        } else if (unseen == Unseen::signs_and_blanks && blanks.contains(rest[0])) {
            // The whole run of blanks is taken at once, because what follows it decides: before a
            // line end it goes, elsewhere it stays, and so it does at the very end of the text.
            taken = std::min(rest.find_first_not_of(blanks), rest.size());
            const std::string_view next = rest.substr(taken);
            const bool ends_line = next.starts_with(unix_end) || next.starts_with(windows_end);
            kept = ends_line ? "" : rest.substr(0, taken);
        } else if (unseen == Unseen::signs_and_blanks && !is_ascii(static_cast<unsigned char>(rest[0]))) {
            kept = first_characters(rest, 1);
            taken = kept.size();
            const char32_t sign = keyboard_sign(to_characters(kept)[0]);
            // Kept outside this block because the view points to it until it is appended below.
            on_keyboard = char(sign);
            if (is_ascii(sign)) kept = {&on_keyboard, 1};
        }
        // Noted before the text grows, so a sign of three bytes that becomes one notes its own
        // place twice.
        plain.shortened.insert(plain.shortened.end(), taken - kept.size(), plain.text.size());
        plain.text += kept;
        at += taken;
    }
    return plain;
}

std::string_view line_end_at(std::string_view text, std::size_t new_line) {
    return new_line > 0 && text[new_line - 1] == '\r' ? windows_end : unix_end;
}

// Of the lines in that part, or else of the one that it stands in.
std::vector<std::string_view> line_ends(std::string_view text, std::size_t begin, std::size_t end) {
    std::vector<std::string_view> ends;
    for (std::size_t at = text.find('\n', begin); at < end; at = text.find('\n', at + 1))
        ends.push_back(line_end_at(text, at));
    if (!ends.empty()) return ends;
    // No line ends in that part: the next line end after it serves, else the last one in the text,
    // else a plain newline.
    const std::size_t next = text.find('\n', end), nearest = next < text.size() ? next : text.rfind('\n');
    return {nearest < text.size() ? line_end_at(text, nearest) : unix_end};
}

// Only what is new in `with` is written: the rest stays as it was, whatever the model has made of it.
SnippetReplacement replace_unseen(std::string_view text, std::string_view snippet, std::string_view with,
                                  Unseen unseen) {
    // What both begin with is left out of the change. The smaller length counts, so that both
    // rests start at the same place.
    const std::size_t same = std::ranges::mismatch(snippet, with).in1 - snippet.begin(),
                      head = std::min(first_bytes(snippet, same).size(), first_bytes(with, same).size());
    const std::string_view old_rest = snippet.substr(head), new_rest = with.substr(head);
    // Compared behind the common beginning, so the two can't overlap. For "a b c" and "a x c" the
    // head is "a ", the tail " c", and just "x" is written.
    const std::size_t same_at_end =
        std::mismatch(old_rest.rbegin(), old_rest.rend(), new_rest.rbegin(), new_rest.rend()).first -
        old_rest.rbegin();
    const std::string_view tail = last_bytes(old_rest, same_at_end);
    const auto lines = split(new_rest.substr(0, new_rest.size() - tail.size()), unix_end);

    const Plain all = make_plain(text, unseen), old = make_plain(snippet, unseen);
    // Measured from the end, because whether a blank is dropped depends on what follows it, and a
    // rest still has that behind it.
    const std::size_t begin_in_old = old.text.size() - make_plain(old_rest, unseen).text.size(),
                      end_in_old = old.text.size() - make_plain(tail, unseen).text.size(),
                      lines_before = std::ranges::count(old.text.substr(0, begin_in_old), '\n');

    SnippetReplacement replaced;
    std::size_t done = 0;
    for (std::size_t at = all.text.find(old.text); at != std::string::npos;
         at = all.text.find(old.text, at + old.text.size())) {
        const std::size_t begin_of_old = all.original(at + begin_in_old);
        const auto ends = line_ends(text, all.original(at), all.original(at + old.text.size()));
        replaced.text.append(text.substr(done, begin_of_old - done)).append(lines.front());
        // A new line takes the end of the line at the same position in the match; lines beyond the
        // old ones take the last end.
        for (std::size_t line = 1; line < lines.size(); ++line)
            replaced.text.append(ends[std::min(lines_before + line, ends.size()) - 1]).append(lines[line]);
        // The tail is not written here: it is copied from the original with the text up to the
        // next place.
        done = all.original(at + end_in_old);
        ++replaced.count;
    }
    replaced.text.append(text.substr(done));
    return replaced;
}

std::string without_blanks(std::string_view text) {
    std::string rest;
    for (const std::string_view word : split_words(text))
        rest += word;
    return rest;
}

} // namespace

SnippetReplacement replace_snippet(std::string_view text, std::string_view snippet, std::string_view with) {
    // Where the text has Windows line ends and the snippet none, an exact match could bring in
    // bare newlines, so that case goes to the search below.
    const bool is_exact = snippet.contains(windows_end) || !text.contains(windows_end);
    if (const std::size_t count = is_exact ? count_occurrences(text, snippet) : 0; count > 0)
        return {replace_all(std::string(text), snippet, with), count};
    const std::string plain = replace_all(std::string(snippet), windows_end, unix_end),
                      plain_with = replace_all(std::string(with), windows_end, unix_end);
    SnippetReplacement replaced = replace_unseen(text, plain, plain_with, Unseen::line_ends);
    return replaced.count > 0 ? replaced : replace_unseen(text, plain, plain_with, Unseen::signs_and_blanks);
}

// The old text serves as a snippet of itself, so unchanged lines keep their bytes: "a\r\nb\r\n"
// with "a\nc\n" gives "a\r\nc\r\n".
std::string replace_whole_text(const std::string& text, std::string_view with) {
    if (!text.contains(windows_end)) return std::string(with);
    SnippetReplacement replaced = replace_snippet(text, replace_all(text, windows_end, unix_end), with);
    return replaced.count > 0 ? std::move(replaced.text) : std::string(with);
}

std::string lines_with(std::string_view text, std::string_view snippet) {
    const std::string wanted = without_blanks(snippet);
    const auto behind_line = [&](std::size_t at) {
        return std::min(text.find('\n', at), text.size() - 1) + 1;
    };
    // Tries each line as the first. Whole lines have to use up the wanted letters in order:
    // "if(x)return;" is found in "if (x)" and "return;" on the next line. Blank lines may stand
    // between but not first, and a snippet that begins in the middle of a line isn't found.
    for (std::size_t begin = 0; begin < text.size(); begin = behind_line(begin)) {
        std::string_view left = wanted;
        for (std::size_t at = begin, next; at < text.size(); at = next) {
            next = behind_line(at);
            const std::string line = without_blanks(text.substr(at, next - at));
            if (!left.starts_with(line) || (line.empty() && at == begin)) break;
            left.remove_prefix(line.size());
            if (left.empty()) return std::string(text.substr(begin, next - begin));
        }
    }
    return "";
}

std::string without_line_numbers(std::string_view text) {
    // Takes one sign after the number and no more, so the line keeps its indentation.
    static const RegularExpression number(R"((?m)^[ \t]*\d+[ \t:])");
    return number.replace_all(text, "");
}

} // namespace zizo
