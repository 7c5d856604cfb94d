#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace zizo {

struct SnippetReplacement {
    std::string text;
    std::size_t count = 0; // of the places that had the snippet
};

// A model is shown lines, and not how they end. So a snippet without a carriage return is found whatever ends
// its lines, and each new line ends as the one in its place did. If it stands nowhere like that, other
// quotes, dashes and blanks at the end of a line make no difference, and stay as they are.
SnippetReplacement replace_snippet(std::string_view text, std::string_view snippet, std::string_view with);
std::string replace_whole_text(const std::string& text, std::string_view with); // likewise

// The lines that hold all of the snippet, whatever the blanks between its letters; "" where none do.
std::string lines_with(std::string_view text, std::string_view snippet);
std::string without_line_numbers(std::string_view text); // as `cat -n` and `grep -n` put them

} // namespace zizo
