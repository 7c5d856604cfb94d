#pragma once

#include "agent/changed_path.h"
#include "base/process.h"

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace zizo {

// What a call has done to one file or folder.
struct FileChange {
    std::filesystem::path path;         // as it was called before it
    std::filesystem::path now = {};     // where it lies since; empty: there
    std::filesystem::path copy = {};    // as it was; one that isn't there: it could not be kept
    std::optional<int> mode = {};       // that it had, where it has another
    bool is_moved = false;              // and no more; perhaps back into a folder that has moved
    bool has_other_names = false;       // which lead to what was written too
    bool is_suspected = false;          // a program may have done it into which nobody can look, or the user
    bool was_written_by_others = false; // last
    bool is_machine_code = false;       // which the next build makes anew
    bool is_named = false;              // before the call, so it is kept wherever it lies

    const std::filesystem::path& place() const { return now.empty() ? path : now; }
    bool is_made() const { return copy.empty() && !is_moved && !mode; }
};

struct FileChanges {
    std::vector<FileChange> files;
    std::vector<std::filesystem::path> made; // also what nobody needs back; a folder behind what lies in it
    std::vector<std::filesystem::path> made_by_git; // which brings it back; a folder before what lies in it
    std::map<std::filesystem::path, std::filesystem::path> moved; // from where, and to where
    std::filesystem::path
    place_now(const std::filesystem::path& place) const; // by moves, also of its folders
    // One of the user's files has taken the name of another, which is gone.
    struct Collision {
        std::filesystem::path gone, other, name; // as both were called before, and the name
        bool may_be_meant;                       // the other lies now where the first one did
    };
    std::vector<Collision> collisions;
    std::vector<std::filesystem::path> stayed; // which were to get the name of another, as by `mv -n`
    std::set<std::string> rewritten;           // by the call, and by nobody else since
    std::uint64_t kept_bytes = 0;              // of what was deleted, which their copies go on taking
    std::optional<std::string> warning;        // for the model: what can't be undone, and why
};

std::string could_not_keep(const std::filesystem::path& path, const Failure& why);

// What loads the library into the programs that are started so (src/keeper/): it notes what they do to files
// as long as that folder is there. Empty: it can't be loaded.
Environment environment_to_keep_in(const std::filesystem::path& folder, std::uint64_t most_bytes);
inline constexpr const char* keeper_variable = "ZIZO_KEPT_IN"; // which names the folder

// Keeps what one call changes. Neither the line of a command nor a script tells that beforehand, nor which
// program they call in the end, so each of them notes it. For our own tools, the caller names the files.
class Keeper {
public:
    enum class Watches { nothing, a_call, what_goes_on_behind_it }; // of programs
    // A new folder, on the disk where the user's files are, with room for so many bytes.
    Keeper(const std::filesystem::path& folder, Watches watches, std::uint64_t room);
    ~Keeper();
    Keeper(const Keeper&) = delete;
    Result<> can_keep() const; // else nothing is known of what the call does

    // What lies there now, before it may be changed.
    Result<> keep(const ChangedPath& changed);

    Environment environment() const; // for the programs of the call
    bool is_in_use() const;          // by one that still runs
    bool watches_programs() const { return watches_ != Watches::nothing; }
    bool goes_on() const { return watches_ == Watches::what_goes_on_behind_it; }
    FileChanges changes(); // since the last time; the copies last until the next
    const std::filesystem::path& copies() const { return taken_; } // also those that nobody needs

private:
    const std::filesystem::path folder_, taken_;
    const Watches watches_;
    const Result<> begun_;
    std::uint64_t bytes_left_, bytes_left_on_suspicion_; // for what the call may leave as it is
    std::map<std::filesystem::path, bool> named_;        // and whether anything lay there
};

} // namespace zizo
