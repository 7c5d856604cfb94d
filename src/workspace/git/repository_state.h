#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>

namespace zizo {

// Where a repository stands, as its files tell: no program runs to find it out.
struct RepositoryState {
    std::string branch;            // that is worked on, also while a rebase writes it anew; empty: none
    std::string under_way;         // what waits to be ended, as git's command is called: "rebase"
    std::set<std::string> stashed; // the commits in its stash
};
// None: the folder holds no repository.
std::optional<RepositoryState> state_of_repository(const std::filesystem::path& folder);

} // namespace zizo
