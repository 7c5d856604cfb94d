#pragma once

#include "base/files.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Copies of files and folders, as FileHistory keeps them and puts them back.
namespace zizo {

std::uint64_t size_of_all(const fs::path& path); // of a folder with all that lies in it; a link has none

// "": nothing lies there. None: it is no file, or too large to be read.
std::optional<std::string> hash_of_file(const fs::path& path);
std::string hash_of(std::string_view content);

bool have_same_content(const fs::path& file, const fs::path& other);

// A folder with all that lies in it. A link is copied as a link, or else what it leads to.
enum class Links { stay, are_followed };
Result<> copy_for_later(const fs::path& from, const fs::path& to, Links links);

// What lies there comes to lie aside, and the copy in its place, if there is one: without copying again.
// False: that can't be done, and nothing has changed.
bool take_place_of(const fs::path& path, const fs::path& copy, const fs::path& aside);

// What lies there now is replaced; in a folder, only what is missing comes back. What is a link by now, or
// has another name, gets another file in its place, so that nothing is written there too; or else the very
// file gets its content back.
enum class Under { its_name, all_its_names };
Result<> put_back(const fs::path& path, const fs::path& copy, Under names = Under::its_name);

} // namespace zizo
