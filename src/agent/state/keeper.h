#pragma once

#include "base/process.h"

#include <cstdint>
#include <filesystem>
#include <utility>
#include <vector>

namespace zizo {

// What the programs of a command have done to files: neither its line nor a script tells that beforehand, nor
// which program they call in the end. src/keeper/ is loaded into all of them, and notes it here.
struct FileChanges {
    struct Loss {
        std::filesystem::path path, copy; // as it was; a copy that isn't there: it could not be kept
    };
    std::vector<Loss> lost; // changed, replaced or deleted; of a whole folder only the folder
    std::vector<std::filesystem::path> created; // a folder behind what lies in it
    std::vector<std::pair<std::filesystem::path, std::filesystem::path>> moved; // from where, and to where
};

class Keeper {
public:
    explicit Keeper(std::filesystem::path folder); // a new one, on the disk where the user's files are
    ~Keeper();
    Keeper(const Keeper&) = delete;

    Environment environment(std::uint64_t most_bytes) const; // for the command
    FileChanges changes() const;                             // the copies last as long as this

private:
    const std::filesystem::path folder_;
    std::int64_t since_ = 0; // as files are stamped there
};

} // namespace zizo
