#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <set>
#include <utility>
#include <vector>

namespace zizo {

// What tells a file from another, and from itself before a change. Zeros: there is none.
struct FileIdentity {
    std::uint64_t device = 0, number = 0, size = 0;
    std::int64_t written_at = 0, changed_at = 0; // nanoseconds; the second nobody can set

    bool is_there() const { return number != 0; }
    // Also under another name, which its `changed_at` tells of.
    bool is_same_content(const FileIdentity& other) const;
    bool operator==(const FileIdentity&) const = default;
};
enum class LastLink { stays, is_followed };
FileIdentity identity_of(const std::filesystem::path& path, LastLink last_link);

// What a command did in the folders where it worked. It tells that seldom by itself, and a script never.
struct FolderChanges {
    std::vector<std::filesystem::path> created, changed, deleted;
    std::vector<std::pair<std::filesystem::path, std::filesystem::path>> moved; // from where, and to where
};

class FolderWatch {
public:
    // Looks at what lies in the folders, but not below them.
    explicit FolderWatch(std::set<std::filesystem::path> folders);
    // What is different now. Folders that are new are looked into.
    FolderChanges changes() const;

private:
    using Files = std::map<std::filesystem::path, FileIdentity>;
    static Files look_into(const std::set<std::filesystem::path>& folders);

    const std::set<std::filesystem::path> folders_;
    const Files before_;
};

} // namespace zizo
