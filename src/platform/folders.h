#pragma once

#include <filesystem>
#include <optional>

namespace zizo {

enum class UserFolder { home, desktop, documents, downloads, music, pictures, videos };

std::optional<std::filesystem::path> user_folder(UserFolder folder);
// Where our settings and state lie; made with access for the owner alone. None: no home can be had.
std::optional<std::filesystem::path> app_data_dir();
std::filesystem::path temporary_folder();

} // namespace zizo
