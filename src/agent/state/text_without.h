#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace zizo {

// A text in which others have gone on since a change, without that change alone: `old` was there before it,
// and `left` behind it. None where the two can't be told apart for sure.
std::optional<std::string> text_without_change(const std::filesystem::path& old,
                                               const std::filesystem::path& left,
                                               const std::filesystem::path& present);

} // namespace zizo
