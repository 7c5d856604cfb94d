#pragma once

#include "workspace/git/repository_state.h"

#include <filesystem>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace zizo {

struct LeftInGit {
    std::string sentence; // with the command that takes it back
    bool is_half_done;    // else it may have been meant so
};

// What a task has begun in git and not ended: a rebase that met a conflict, changes in the stash, a branch
// that it has left. The user meets it in his own work. What was under way before is his. From any thread.
class BegunInGit {
public:
    // After a call of the task's, of which it is known how the repository stood before. What goes on behind
    // the end of the call may still begin something. Gives what the call has left so.
    std::vector<LeftInGit> call_ended(const std::filesystem::path& repository, const RepositoryState& before,
                                      bool goes_on);

    std::vector<LeftInGit> left() const; // that still is so

private:
    struct Begun {
        std::filesystem::path repository;
        std::string command; // "rebase", "stash"; "switch" goes back to the branch; "conflict" for any other
        std::string what;    // the commit in the stash, the branch
        bool operator==(const Begun&) const = default;
    };
    static std::vector<Begun> begun_since(const std::filesystem::path& repository,
                                          const RepositoryState& before);
    static bool is_open(const Begun& begun);
    static LeftInGit told(const Begun& begun);

    mutable std::mutex lock_;
    std::vector<Begun> begun_;
    std::vector<std::pair<std::filesystem::path, RepositoryState>> before_jobs_;
};

} // namespace zizo
