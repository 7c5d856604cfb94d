#pragma once

#include "base/json.h"

#include <filesystem>

namespace zizo {

// What kinds of project a folder holds, and the commands that install, build, test and run it, as the files
// in it tell. An object with path, kinds, scripts, env_files, suggested_commands and notes.
Json detect_project(const std::filesystem::path& folder);

} // namespace zizo
