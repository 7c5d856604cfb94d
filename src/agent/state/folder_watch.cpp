/*
 * Finds out what happened in a set of folders by comparing two listings of them. The constructor
 * takes the first, and changes() takes a new one and leaves the first as it is, so a later call
 * again tells the difference since construction. Entries are matched by path and by device and
 * inode number, which is how a move is told from a deletion and a creation.
 */
#include "agent/state/folder_watch.h"

#include <sys/stat.h>

#include <algorithm>
#include <fcntl.h>

namespace zizo {

namespace fs = std::filesystem;

bool FileIdentity::is_same_content(const FileIdentity& other) const {
    return device == other.device && number == other.number && size == other.size &&
           written_at == other.written_at;
}

FileIdentity identity_of(const fs::path& path, LastLink last_link) {
    const auto nanoseconds = [](const timespec& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; };
    struct stat found {};
    const int flags = last_link == LastLink::stays ? AT_SYMLINK_NOFOLLOW : 0;
    if (::fstatat(AT_FDCWD, path.c_str(), &found, flags) != 0) return {};
    return {found.st_dev, found.st_ino, std::uint64_t(found.st_size), nanoseconds(found.st_mtim),
            nanoseconds(found.st_ctim)};
}

FolderWatch::FolderWatch(std::set<fs::path> folders)
    : folders_(std::move(folders)), before_(look_into(folders_)) {}

FolderWatch::Files FolderWatch::look_into(const std::set<fs::path>& folders) {
    constexpr std::size_t most_files = 20'000;
    Files files;
    for (const fs::path& folder : folders) {
        std::error_code unreadable;
        // The limit counts the entries of all folders together. A folder that can't be read adds
        // nothing, and the next one is still tried.
        for (fs::directory_iterator entry(folder, unreadable), end;
             !unreadable && entry != end && files.size() < most_files; entry.increment(unreadable))
            files.emplace(entry->path(), identity_of(entry->path(), LastLink::stays));
    }
    return files;
}

FolderChanges FolderWatch::changes() const {
    const auto is_folder = [](const fs::path& path) {
        std::error_code unknown;
        return fs::symlink_status(path, unknown).type() == fs::file_type::directory;
    };
    FolderChanges changes;
    Files now = look_into(folders_);
    std::set<fs::path> new_folders;
    for (const auto& [path, identity] : now)
        if (!before_.contains(path) && is_folder(path)) new_folders.insert(path);
    // Without this a file that was moved into a folder just made would count as deleted.
    now.merge(look_into(new_folders));

    std::map<std::pair<std::uint64_t, std::uint64_t>, fs::path> arrived;
    for (const auto& [path, identity] : now) {
        const auto before = before_.find(path);
        if (before == before_.end() || before->second.number != identity.number)
            arrived.emplace(std::pair(identity.device, identity.number), path);
    }
    std::set<fs::path> new_names;
    for (const auto& [path, before] : before_) {
        const auto present = now.find(path);
        const auto place = arrived.find({before.device, before.number});
        // The number alone proves nothing, since the disk may give that of a deleted file to a new
        // one: size and time of writing must agree too. Folders are spared this, as their time
        // changes with what is put in them.
        const bool is_elsewhere = place != arrived.end() && place->second != path &&
                                  (is_folder(place->second) || now.at(place->second).is_same_content(before));
        // A file that only got a second hard link still lies under its old name, so it hasn't
        // moved.
        if (is_elsewhere && (present == now.end() || present->second.number != before.number)) {
            changes.moved.emplace_back(path, place->second);
            new_names.insert(place->second);
        } else if (present == now.end()) {
            changes.deleted.push_back(path);
        } else if (!(present->second == before) && !is_folder(path)) {
            changes.changed.push_back(path);
        }
    }
    // What lies in a folder moves with it.
    const std::set<std::pair<fs::path, fs::path>> moves(changes.moved.begin(), changes.moved.end());
    // Of d to e and d/x to e/x only the first stays. The set is asked, since the vector shifts
    // while it is erased from.
    std::erase_if(changes.moved, [&](const auto& move) {
        return moves.contains({move.first.parent_path(), move.second.parent_path()});
    });
    for (const auto& [path, identity] : now)
        if (!before_.contains(path) && !new_names.contains(path)) changes.created.push_back(path);
    return changes;
}

} // namespace zizo
