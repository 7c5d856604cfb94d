/*
 * Narrows what may be paths down to the files and folders that exist, each under the spelling it
 * was written in.
 */
#include "workspace/files/mentioned_files.h"

#include "platform/folders.h"

#include <sys/stat.h>

#include <unistd.h>

namespace zizo {

std::vector<MentionedFile> fs_mentioned_files(const std::vector<std::string>& paths) {
    const std::string home = user_folder(UserFolder::home).value_or("").string();
    std::vector<MentionedFile> found;
    for (const std::string& written : paths) {
        // The slash stays: with the home /home/me, "~/a" becomes "/home/me/a", while "~you/a" is
        // dropped as not absolute.
        const std::string path = written.starts_with("~/") ? home + written.substr(1) : written;
        struct stat file{};
        if (!path.starts_with('/') || ::stat(path.c_str(), &file) != 0) continue;
        const bool is_dir = S_ISDIR(file.st_mode);
        if (!is_dir && !S_ISREG(file.st_mode)) continue;
        // Root owns the system's files too, so for root the home folder decides.
        const bool is_own = file.st_uid == ::geteuid() && (::geteuid() != 0 || path.starts_with(home + "/"));
        found.push_back({written, path, is_dir, is_own, std::uint64_t(file.st_size)});
    }
    return found;
}

} // namespace zizo
