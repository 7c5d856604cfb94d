#pragma once

#include <filesystem>

namespace zizo {

// In "/tmp", which is emptied when the system starts.
bool is_temporary(const std::filesystem::path& path);

// Nobody else works there, and nobody looks for his work there, unless a link leads out.
bool is_throw_away(const std::filesystem::path& path);

// Whether what git ignores in a project is called as what a build or a package manager makes anew. The rest
// is just what lies nowhere else: keys, local databases, uploads.
bool is_named_as_made_anew(const std::filesystem::path& path_in_project);

} // namespace zizo
