#pragma once

#include "base/files.h"

#include <cstdint>

// Copies of files and folders, as FileHistory keeps them and puts them back.
namespace zizo {

std::uint64_t size_of_all(const fs::path& path); // of a folder with all that lies in it; a link has none

// A folder with all that lies in it. A link is copied as a link, or else what it leads to.
enum class Links { stay, are_followed };
Result<> copy_for_later(const fs::path& from, const fs::path& to, Links links);

// What lies there now is replaced; in a folder, only what is missing comes back.
Result<> put_back(const fs::path& path, const fs::path& copy);

} // namespace zizo
