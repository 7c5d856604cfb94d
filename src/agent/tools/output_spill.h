#pragma once

#include "base/json.h"

#include <cstddef>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What is too long for the model is cut, and names a file with the whole, which its own tools can read.
namespace zizo {

// A new file for the user alone, which stays for a day at least. None: it could not be written.
std::optional<std::filesystem::path> spill_output(std::string_view name, std::string_view text);

std::vector<std::string> spilled_files_in(std::string_view text); // that it names

// Unchanged up to `most` characters; without the file's name when none could be written.
// The first loses its middle, the second its end.
std::string cap_output_with_spill(std::string_view name, std::string_view text, std::size_t most);
std::string spill_large_output(std::string_view name, std::string_view text, std::size_t most);

// A reply in which more than that is said loses the end of its longest parts, of a list its last members.
void spill_large_reply(std::string_view name, Json& reply, std::size_t most = 30'000);

} // namespace zizo
