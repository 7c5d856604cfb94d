#pragma once

#include <cstddef>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// What is too long for the model is cut, and the cut text names a file that holds the whole, for the model's
// own tools.
namespace zizo {

// A new file of the user's alone. It outlives the program by a day at least. None: it could not be written.
std::optional<std::filesystem::path> spill_output(std::string_view name, std::string_view text);

// Unchanged up to `most` characters; without the file's name when none could be written.
std::string cap_output_with_spill(std::string_view name, std::string_view text,
                                  std::size_t most); // loses its middle
std::string spill_large_output(std::string_view name, std::string_view text,
                               std::size_t most); // loses its end

} // namespace zizo
