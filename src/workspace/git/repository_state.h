#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>

namespace zizo {

// Where a repository stands.
struct RepositoryState {
    std::string branch;            // that is worked on, also while a rebase writes it anew; empty: none
    std::string under_way;         // what waits to be ended, as git's command is called: "rebase"
    std::set<std::string> stashed; // the commits in its stash
    std::set<std::string> torn;    // files that hold both sides of a conflict
};
// None: the folder holds no repository.
std::optional<RepositoryState> state_of_repository(const std::filesystem::path& folder);

} // namespace zizo
