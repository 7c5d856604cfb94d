#pragma once

#include "base/result.h"

#include <filesystem>
#include <optional>
#include <string_view>

namespace zizo {

enum class UserFolder { home, desktop, documents, downloads, music, pictures, videos };

// Where the user has it, also when it is renamed or translated. It need not exist.
std::optional<std::filesystem::path> user_folder(UserFolder folder);
// Where our settings and state lie; made with access for the owner alone. None: no home can be had.
std::optional<std::filesystem::path> app_data_dir();
std::filesystem::path temporary_folder();
// A folder of that name in there that only the user can read; under another name when somebody else has taken
// it.
Result<std::filesystem::path> private_temporary_folder(std::string_view name);

} // namespace zizo
