#pragma once

#include <string>
#include <string_view>

namespace zizo {

// In which character set from before Unicode a text is likely to be written: "windows-1252" unless more
// speaks for another one. Only the parts with letters beyond ASCII tell.
std::string likely_character_set(std::string_view text);

// Which one the text itself names, as sources, pages and translations do, if it can be written in that. Else
// empty.
std::string declared_character_set(std::string_view text);

} // namespace zizo
