#pragma once

#include "base/result.h"

#include <stop_token>
#include <string>

// What the file tree and the editor of the workspace change, and hand to the desktop. A path is used as it
// comes, as far as the user's own rights reach. What fails leaves nothing half written.
namespace zizo {

// In the encoding and with the byte-order mark that the file has. Neither creates a folder.
// Refused: the encoding that the file has lacks some of the letters.
Result<> fs_write_text_file(const std::string& path, const std::string& content);
Result<> fs_write_base64(const std::string& path, const std::string& b64);

// These never replace anything. The first two create missing folders.
Result<> fs_create_file(const std::string& path);
Result<> fs_create_dir(const std::string& path);
Result<> fs_rename(const std::string& from, const std::string& to);

Result<> fs_delete(const std::string& path); // into the trash

// Shows it in the file manager. The path may stand in quotes and begin with "~".
Result<> reveal_in_explorer(const std::string& path, std::stop_token stop = {});
// With the program that the user has chosen for it. What would run is not started.
Result<> fs_open_default(const std::string& path, std::stop_token stop = {});

} // namespace zizo
