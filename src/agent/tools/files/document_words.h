#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace zizo {

inline constexpr std::string_view words_script = "change-words.py";

// For the model: a command that changes words in a document and leaves all else of it as it is, pictures and
// styles too. It needs no more than Python, and lies ready when this returns.
std::string how_to_change_words(const std::filesystem::path& document);

} // namespace zizo
