#pragma once

#include "base/process.h"

#include <cstdint>
#include <filesystem>
#include <map>
#include <set>
#include <vector>

namespace zizo {

// What the programs of a command have done to files: neither its line nor a script tells that beforehand, nor
// which program they call in the end. src/keeper/ is loaded into all of them, and notes it here.
struct FileChanges {
    struct Loss {
        std::filesystem::path path, copy; // as it was; a copy that isn't there: it could not be kept
        // Behind its call: a program may have done it into which nobody can look, or the user, who was at
        // work there too.
        bool is_suspected = false;
    };
    std::vector<Loss> lost;                                       // changed, replaced or deleted
    std::vector<std::filesystem::path> created;                   // a folder behind what lies in it
    std::vector<std::filesystem::path> made;                      // the same, with what nobody needs back
    std::map<std::filesystem::path, std::filesystem::path> moved; // from where, and to where
    std::filesystem::path
    place_now(const std::filesystem::path& place) const; // by moves, also of its folders
    // One of the user's files has taken the name of another, which is gone.
    struct Collision {
        std::filesystem::path gone, left, name;            // as both were called before, and the name
        bool got_one_name() const { return gone != name; } // both of them, which nobody wants
    };
    std::vector<Collision> collisions;
    std::map<std::filesystem::path, int> modes; // as they were, also of folders that are gone
    // Where any of them was at work, and where somebody else has written last.
    std::set<std::string> places;
    std::set<std::filesystem::path> written_by_others;
    std::set<std::filesystem::path> written_in_place; // the very files: they may have other names
    std::filesystem::path not_kept;                   // one of those without a copy
    bool are_complete = false;                        // all of the programs were watched
};

// What loads the library, which notes what happens as long as that folder is there. Empty: it can't be
// loaded.
Environment environment_to_keep_in(const std::filesystem::path& folder, std::uint64_t most_bytes);
inline constexpr const char* keeper_variable = "ZIZO_KEPT_IN"; // which names the folder

class Keeper {
public:
    enum class Watches { a_call, what_goes_on_behind_it };
    // A new folder, on the disk where the user's files are.
    Keeper(const std::filesystem::path& folder, Watches watches);
    ~Keeper();
    Keeper(const Keeper&) = delete;

    bool can_watch() const;
    Environment environment(std::uint64_t most_bytes) const; // for the command; empty: it can't be watched
    bool is_in_use() const;                                  // by a program that still runs
    // Since the last time. The copies last until the next.
    enum class Then { ends, goes_on };
    FileChanges changes(Then then = Then::ends);

private:
    const std::filesystem::path folder_, taken_;
    const Watches watches_;
};

} // namespace zizo
