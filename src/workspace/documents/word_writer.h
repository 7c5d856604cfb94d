#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace zizo {

// The bytes of a .docx file. Of Markdown it knows headings, code blocks, rules, lists, quotes and tables, and
// within a line bold, italic and code; all else stays text.
Result<std::string> markdown_to_docx(std::string_view markdown);

// Whether such a file is still as it was written. Another program has put more into it than Markdown can say.
bool is_made_of_markdown(std::string_view docx);

} // namespace zizo
