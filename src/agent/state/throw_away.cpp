#include "agent/state/throw_away.h"

#include "agent/state/paths.h"
#include "base/text.h"
#include "platform/folders.h"

#include <algorithm>

namespace zizo {

bool is_temporary(const std::filesystem::path& path) {
    return (path / "").native().starts_with("/tmp/") &&
           !path_within_dir(path, user_folder(UserFolder::home).value_or("/"));
}

bool is_throw_away(const std::filesystem::path& path) {
    return (is_temporary(path) && path_within_dir(path, "/tmp")) ||
           path_within_dir(path, agent_scratch_dir());
}

bool is_named_as_made_anew(const std::filesystem::path& path_in_project) {
    static constexpr std::string_view names[] = {
        "node_modules", "__pycache__", ".venv",  "venv",    "build", "dist",     "out",      "target",
        "obj",          "vendor",      ".next",  ".nuxt",   ".tox",  "coverage", "Pods",     "CMakeFiles",
        ".gradle",      ".terraform",  ".cache", "htmlcov", "_site", ".eggs",    ".DS_Store"};
    static constexpr std::string_view kinds[] = {".o",   ".obj", ".a",   ".so",   ".pyc", ".class",
                                                 ".tmp", ".map", ".log", ".orig", ".rej", ".swp"};
    return is_one_of(path_in_project.extension().native(), kinds) ||
           std::ranges::any_of(path_in_project, [](const std::filesystem::path& name) {
               return is_one_of(name.native(), names) || name.native().starts_with("cmake-build-");
           });
}

} // namespace zizo
