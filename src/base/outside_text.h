#pragma once

#include <string>
#include <string_view>

// What others have written: pages, files, windows, other programs. Nothing in it may pass for what it is not.
namespace zizo {

// In a prompt no line of it can look like one of ours. It stands on a line with others, or in a frame: the
// heading on one line, and the text between two lines of more backticks than it has anywhere.
// frontend/src/content/asked.ts frames the files that go with a message.
std::string on_one_line(std::string_view text);
std::string framed(std::string_view heading, std::string_view text);

// People can judge only what they see: characters that hide, or that turn the order of others round, are
// shown by their numbers, as in "invoice<U+202E>fdp.desktop".
bool deceives(char32_t character);
std::string hidden_characters_shown(std::string_view text);

} // namespace zizo
