#include "base/file_names.h"

#include "base/text.h"

namespace zizo {

namespace {

constexpr std::string_view unreadable_letter = "\uFFFD";

// Itself when there is none, or when it could be several.
std::string name_shown_as(const fs::path& folder, const std::string& shown) {
    if (!shown.contains(unreadable_letter) || name_is_taken(folder / shown)) return shown;
    std::vector<std::string> found;
    std::error_code ignored;
    for (fs::directory_iterator entry(folder, ignored), end; entry != end; entry.increment(ignored))
        if (std::string name = entry->path().filename(); to_valid_utf8(name) == shown)
            found.push_back(std::move(name));
    return found.size() == 1 ? found.front() : shown;
}

} // namespace

bool name_is_taken(const fs::path& path) {
    std::error_code unknown;
    return fs::exists(fs::symlink_status(path, unknown));
}

fs::path path_shown_as(const fs::path& shown) {
    if (!shown.native().contains(unreadable_letter)) return shown;
    fs::path path;
    for (const fs::path& name : shown)
        path /= name_shown_as(path, name);
    return path;
}

} // namespace zizo
