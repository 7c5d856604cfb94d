#pragma once

#include "workspace/git/repository_state.h"

#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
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
    bool is_empty() const;
    std::optional<RepositoryState> state_before(const std::filesystem::path& repository) const; // a call
    // By a call: who stashes his changes and goes on needs them back, and else that was all he wanted.
    void note_use(const std::filesystem::path& repository);
    // After a call of the task's, of which it is known how the repository stood before, and with which verbs
    // of git it ended. What goes on behind the end of the call may still begin something. Gives what it has
    // left so, in sentences.
    std::vector<std::string> call_ended(const std::filesystem::path& repository,
                                        const RepositoryState& before, std::string_view last_verbs,
                                        bool goes_on);

    std::vector<LeftInGit> left() const; // that still is so, and is in the way

private:
    enum class Kind { operation, stash, left_branch, conflict };
    struct Begun {
        std::filesystem::path repository;
        Kind kind;
        std::string what; // "rebase", the commit in the stash, the branch
        auto operator<=>(const Begun&) const = default;
    };
    static std::vector<Begun> begun_since(const std::filesystem::path& repository,
                                          const RepositoryState& before, const RepositoryState& now);
    static LeftInGit told(const Begun& begun, const RepositoryState& now);

    mutable std::mutex lock_;
    std::map<Begun, bool> begun_; // and whether the repository was used since
    std::map<std::filesystem::path, RepositoryState> last_seen_;
    std::vector<std::pair<std::filesystem::path, RepositoryState>> before_jobs_;
};

} // namespace zizo
