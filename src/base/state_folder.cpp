/*
 * Finds the user's home, settings and state folders, each lookup falling back on another. The
 * state folder lies in the settings folder, which is XDG_CONFIG_HOME or else .config in the home;
 * the home is HOME or else what the password database names. Only absolute paths count, and
 * without a usable one the answer is none.
 */
#include "base/state_folder.h"

#include "base/files.h"

#include <cstdlib>
#include <pwd.h>
#include <unistd.h>

namespace zizo {

std::optional<fs::path> folder_variable(const char* name) {
    const char* value = std::getenv(name);
    if (!value || *value != '/') return std::nullopt;
    return fs::path(value);
}

std::optional<fs::path> home_folder() {
    if (auto home = folder_variable("HOME")) return home;
    const passwd* user = ::getpwuid(::getuid());
    if (!user || !user->pw_dir || *user->pw_dir != '/') return std::nullopt;
    return fs::path(user->pw_dir);
}

std::optional<fs::path> config_folder() {
    if (auto folder = folder_variable("XDG_CONFIG_HOME")) return folder;
    const auto home = home_folder();
    return home ? std::optional(*home / ".config") : std::nullopt;
}

std::optional<fs::path> state_folder() {
    const auto parent = config_folder();
    if (!parent) return std::nullopt;
    // People keep their settings elsewhere and link to them.
    std::error_code unusual;
    // weakly_canonical follows the links of the part that exists and keeps the rest, so it also
    // works before the folder is first made.
    fs::path folder = fs::weakly_canonical(*parent / "vedid-av", unusual);
    if (unusual) folder = *parent / "vedid-av";
    // If this fails, the first save says why.
    [[maybe_unused]] const auto made = make_private_folder(folder);
    return folder;
}

} // namespace zizo
