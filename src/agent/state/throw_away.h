#pragma once

#include <filesystem>

namespace zizo {

// In "/tmp", which is emptied when the system starts.
bool is_temporary(const std::filesystem::path& path);

// Nobody else works there, and nobody looks for his work there, unless a link leads out.
bool is_throw_away(const std::filesystem::path& path);

} // namespace zizo
