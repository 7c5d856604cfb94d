#pragma once

#include "base/file_identity.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace zizo {

// Where a repository stands.
struct RepositoryState {
    std::string branch;            // that is worked on, also while a rebase writes it anew; empty: none
    std::string under_way;         // what waits to be ended, as git's command is called: "rebase"
    std::set<std::string> stashed; // the commits in its stash
    std::set<std::string> torn;    // files that hold both sides of a conflict
    FileIdentity index;            // which tells of these
    std::uint64_t history = 0;     // the length of the log of its moves
};
// None: the folder holds no repository. What is as it was isn't asked for again.
std::optional<RepositoryState> state_of_repository(const std::filesystem::path& folder,
                                                   const RepositoryState* before = nullptr);

// What was committed there since, the newest last; none of what was fetched.
std::vector<std::string> commits_since(const std::filesystem::path& folder, const RepositoryState& before);

} // namespace zizo
