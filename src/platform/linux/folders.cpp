// xdg-user-dirs.
#include "platform/folders.h"

#include "base/files.h"
#include "base/state_folder.h"
#include "base/text.h"

#include <fmt/format.h>

#include <unistd.h>

namespace zizo {

namespace {

struct Name {
    std::string_view variable, usual;
};
// The number of a UserFolder is the index here, so the rows must keep the order of that
// enumeration. user_folder returns before it would read the row for home.
constexpr Name names[] = {{}, // of the home folder
                          {"XDG_DESKTOP_DIR", "Desktop"},
                          {"XDG_DOCUMENTS_DIR", "Documents"},
                          {"XDG_DOWNLOAD_DIR", "Downloads"},
                          {"XDG_MUSIC_DIR", "Music"},
                          {"XDG_PICTURES_DIR", "Pictures"},
                          {"XDG_VIDEOS_DIR", "Videos"}};

// A line reads XDG_MUSIC_DIR="$HOME/Musik" or names a path from the root, with "\" before special characters.
std::optional<fs::path> folder_in_line(std::string_view line, std::string_view variable,
                                       const fs::path& home) {
    line = trim(line);
    if (!line.starts_with(variable)) return std::nullopt;
    line = trim(line.substr(variable.size()));
    // A longer name that begins the same way, such as XDG_MUSIC_DIRS, gets past the first check
    // and drops out here.
    if (!line.starts_with("=")) return std::nullopt;
    line = trim(line.substr(1));
    if (line.size() < 2 || line.front() != '"' || line.back() != '"') return std::nullopt;

    std::string value;
    for (std::size_t at = 1; at + 1 < line.size(); ++at) {
        // The bound spares the closing quote: a backslash right before it escapes nothing and
        // stays in the value.
        if (line[at] == '\\' && at + 2 < line.size()) ++at;
        value += line[at];
    }
    constexpr std::string_view home_variable = "$HOME";
    if (value == home_variable) return home;
    // The slash goes too, so "$HOME/Musik" loses 6 characters and appends "Musik". Appending
    // "/Musik" would discard home, since a path from the root replaces what it is joined to.
    if (value.starts_with("$HOME/")) return home / value.substr(home_variable.size() + 1);
    return value.starts_with("/") ? std::optional(fs::path(value)) : std::nullopt;
}

} // namespace

std::optional<fs::path> user_folder(UserFolder folder) {
    const auto home = home_folder();
    if (!home || folder == UserFolder::home) return home;
    const Name& name = names[std::size_t(folder)];
    // The last line that names the folder wins. With no file or no usable line this stays empty,
    // and the usual name under home is returned.
    std::optional<fs::path> found;
    if (const auto table = read_file(config_folder().value_or(*home) / "user-dirs.dirs"))
        for (const std::string_view line : split_lines(*table))
            if (auto named = folder_in_line(line, name.variable, *home)) found = std::move(named);
    return found.value_or(*home / name.usual);
}

std::optional<fs::path> app_data_dir() { return state_folder(); }

fs::path temporary_folder() { return folder_variable("TMPDIR").value_or("/tmp"); }

Result<fs::path> private_temporary_folder(std::string_view name) {
    const fs::path folder = temporary_folder() / name;
    if (make_private_folder(folder)) return folder;
    // For "zizo" and user 1000 under /tmp this is /tmp/zizo-1000. Only a failure of this second
    // folder reaches the caller.
    const fs::path other = temporary_folder() / fmt::format("{}-{}", name, ::getuid());
    TRY(make_private_folder(other));
    return other;
}

} // namespace zizo
