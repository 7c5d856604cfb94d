#include "agent/tools/files/snippet.h"

#include "base/text.h"

#include <algorithm>
#include <vector>

namespace zizo {

namespace {

constexpr std::string_view windows_end = "\r\n", unix_end = "\n";

std::size_t count_occurrences(std::string_view text, std::string_view wanted) {
    std::size_t count = 0;
    for (std::size_t at = text.find(wanted); at != std::string_view::npos;
         at = text.find(wanted, at + wanted.size()))
        ++count;
    return count;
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
    const std::size_t next = text.find('\n', end), nearest = next < text.size() ? next : text.rfind('\n');
    return {line_end_at(text, nearest)};
}

// `text` has such lines somewhere.
SnippetReplacement replace_whatever_ends_the_lines(std::string_view text, std::string_view snippet,
                                                   std::string_view with) {
    std::string plain;
    std::vector<std::size_t> shortened; // places in `plain` where a carriage return is missing
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text.substr(at, 2) == windows_end)
            shortened.push_back(plain.size());
        else
            plain += text[at];
    }
    const auto original = [&](std::size_t at) {
        return at + (std::ranges::lower_bound(shortened, at) - shortened.begin());
    };

    SnippetReplacement replaced;
    const auto lines = split(with, unix_end);
    std::size_t done = 0;
    for (std::size_t at = plain.find(snippet); at != std::string::npos;
         at = plain.find(snippet, at + snippet.size())) {
        const std::size_t begin = original(at), end = original(at + snippet.size());
        const auto ends = line_ends(text, begin, end);
        replaced.text.append(text.substr(done, begin - done)).append(lines.front());
        for (std::size_t line = 1; line < lines.size(); ++line)
            replaced.text.append(ends[std::min(line, ends.size()) - 1]).append(lines[line]);
        done = end;
        ++replaced.count;
    }
    replaced.text.append(text.substr(done));
    return replaced;
}

} // namespace

SnippetReplacement replace_snippet(std::string_view text, std::string_view snippet, std::string_view with) {
    const bool is_exact = snippet.contains(windows_end) || !text.contains(windows_end);
    if (const std::size_t count = is_exact ? count_occurrences(text, snippet) : 0; count > 0)
        return {replace_all(std::string(text), snippet, with), count};
    if (!text.contains('\n')) return {std::string(text)};
    return replace_whatever_ends_the_lines(text, replace_all(std::string(snippet), windows_end, unix_end),
                                           replace_all(std::string(with), windows_end, unix_end));
}

std::string replace_whole_text(const std::string& text, std::string_view with) {
    if (!text.contains(windows_end)) return std::string(with);
    return replace_snippet(text, replace_all(text, windows_end, unix_end), with).text;
}

} // namespace zizo
