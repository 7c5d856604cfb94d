#include "agent/state/throw_away.h"

#include "agent/state/paths.h"
#include "platform/folders.h"

namespace zizo {

bool is_temporary(const std::filesystem::path& path) {
    return (path / "").native().starts_with("/tmp/") &&
           !path_within_dir(path, user_folder(UserFolder::home).value_or("/"));
}

bool is_throw_away(const std::filesystem::path& path) {
    return (is_temporary(path) && path_within_dir(path, "/tmp")) ||
           path_within_dir(path, agent_scratch_dir());
}

} // namespace zizo
