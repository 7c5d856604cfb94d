/*
 * Turns a stat of a path into a value that can be kept and compared later; a stat that fails gives
 * all zeros.
 */
#include "base/file_identity.h"

#include <sys/stat.h>

#include <fcntl.h>

namespace zizo {

FileIdentity identity_of(const std::filesystem::path& path, LastLink last_link) {
    const auto nanoseconds = [](const timespec& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; };
    struct stat found{};
    const int flags = last_link == LastLink::stays ? AT_SYMLINK_NOFOLLOW : 0;
    if (::fstatat(AT_FDCWD, path.c_str(), &found, flags) != 0) return {};
    return {found.st_dev, found.st_ino, std::uint64_t(found.st_size), nanoseconds(found.st_mtim),
            nanoseconds(found.st_ctim)};
}

bool has_same_text(const FileIdentity& one, const FileIdentity& other) {
    // A rename or chmod moves changed_at too, so it is left out. Two missing files compare as
    // equal.
    return one.device == other.device && one.number == other.number && one.size == other.size &&
           one.written_at == other.written_at;
}

} // namespace zizo
