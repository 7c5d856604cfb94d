#pragma once

#include "base/files.h"

namespace zizo {

bool name_is_taken(const fs::path& path); // also by a link that leads nowhere
bool is_folder(const fs::path& path);     // and no link to one
// With links followed; false when it cannot be told.
bool leads_to_folder(const fs::path& path);
bool leads_to_file(const fs::path& path);

// Whether the path leads into the folder (or to it) as both are written, whatever lies there by now.
bool named_within_dir(const fs::path& path, const fs::path& folder);

// With "ä" as one character. A Mac takes names apart.
std::string composed_name(std::string_view name);

// The path that pages and models know by this text: what is no UTF-8 in a name reaches them as U+FFFD, and
// they write their letters composed.
fs::path path_shown_as(const fs::path& shown);

} // namespace zizo
