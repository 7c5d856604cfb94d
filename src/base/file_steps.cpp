/*
 * The steps from which the writing of files is built: failures from error numbers, complete
 * writes, missing folders and the end of a chain of links. They stop at the first failure, and
 * folders made until then stay.
 */
#include "base/file_steps.h"

#include <sys/stat.h>

#include <unistd.h>

namespace zizo {

std::unexpected<Failure> system_failure(int error_number) { return fail(system_error_text(error_number)); }

Result<> write_all(int file, std::string_view content) {
    while (!content.empty()) {
        const auto written = ::write(file, content.data(), content.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return system_failure();
        // A write may take less than it was given: if 4 of 10 bytes went, the next round offers
        // the other 6.
        content.remove_prefix(written);
    }
    return {};
}

Result<> create_missing_folders(const fs::path& folder, mode_t mode) {
    if (folder.empty()) return {};
    struct stat found;
    if (::stat(folder.c_str(), &found) == 0)
        return S_ISDIR(found.st_mode) ? Result<>{} : system_failure(ENOTDIR);
    if (folder.has_relative_path()) TRY(create_missing_folders(folder.parent_path(), mode));
    // Somebody else may have made the folder since the stat above, which is as good.
    if (::mkdir(folder.c_str(), mode) != 0 && errno != EEXIST) return system_failure();
    return {};
}

Result<fs::path> follow_links(fs::path path) {
    constexpr int most_links = 40; // as the system has it
    for (int links = 0; links < most_links; ++links) {
        std::error_code no_link;
        const fs::path target = fs::read_symlink(path, no_link);
        if (no_link) return path;
        // A relative target counts from the link's folder: "/a/b" to "c" gives "/a/c". An absolute
        // one replaces the whole path.
        path = path.parent_path() / target;
    }
    return system_failure(ELOOP);
}

} // namespace zizo
