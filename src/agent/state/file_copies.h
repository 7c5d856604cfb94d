#pragma once

#include "base/files.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Copies of files, as FileHistory keeps them and puts them back.
namespace zizo {

std::uint64_t size_of_all(const fs::path& path); // of a folder with all that lies in it; a link has none

// "": nothing lies there. None: it is no file, or too large to be read.
std::optional<std::string> hash_of_file(const fs::path& path);
std::string hash_of(std::string_view content);

bool have_same_content(const fs::path& file, const fs::path& other);

Result<> copy_for_later(const fs::path& from, const fs::path& to); // of a link the link itself
Result<> move_aside(const fs::path& from, const fs::path& to);     // on whatever disk

// The copy comes in the place of what lies there now, which comes to lie aside, or goes where no place for it
// is given. What is a link by now, or has another name, gets another file in its place, so that nothing is
// written there too; or else the very file gets its content back.
enum class Under { its_name, all_its_names };
Result<> put_back(const fs::path& path, const fs::path& copy, const fs::path& aside, Under names);

} // namespace zizo
