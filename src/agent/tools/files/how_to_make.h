#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace zizo {

// Whether write_file can write such a file. By its name.
bool is_made_of_text(const std::filesystem::path& path);

// Else: what makes one. The commands stand there as they have to be run.
std::string how_to_make(const std::filesystem::path& path);

// Which calls give the words of a document that read_file can't read, or reads with all its codes. Nothing
// for what is none, by its bytes.
std::string how_to_read(const std::filesystem::path& document, std::string_view bytes);

// The command that makes one document of another.
std::string conversion(const std::filesystem::path& from, const std::filesystem::path& to,
                       std::string_view options = "");

} // namespace zizo
