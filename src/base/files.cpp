/*
 * Reads, appends, creates folders, renames and cleans up, with the system's reason as the failure.
 * Files and private folders are opened first and then examined through the descriptor, so what was
 * checked is also what is used, even if the name changes hands meanwhile. Appending holds the
 * file's turn from before the open until the end, since its way back relies on the size seen at
 * the start.
 */
#include "base/files.h"

#include "base/descriptor.h"
#include "base/file_steps.h"
#include "base/file_turn.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <cstring>
#include <fcntl.h>
#include <unistd.h>

namespace zizo {

namespace {

constexpr mode_t private_folder_mode = 0700;

} // namespace

std::string system_error_text(int error_number) {
    // Null stands for a number that the library doesn't know.
    const char* text = ::strerrordesc_np(error_number);
    return text ? text : fmt::format("Unknown error {}", error_number);
}

bool is_there(const fs::path& path) {
    std::error_code unknown;
    return fs::exists(path, unknown);
}

Result<std::string> read_file(const fs::path& path, std::uint64_t most_bytes) {
    // Without waiting, since opening a pipe would last until somebody writes to it.
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    if (!file) return system_failure();
    struct stat found;
    if (::fstat(file.get(), &found) != 0) return system_failure();
    if (S_ISDIR(found.st_mode)) return system_failure(EISDIR);
    if (!S_ISREG(found.st_mode)) return fail("Not a regular file");

    // One byte more than its size shows the end at once. What the system makes up while it is read has the
    // size 0.
    constexpr std::uint64_t least_piece = 4096;
    std::string content;
    std::size_t length = 0;
    while (length < most_bytes) {
        if (length == content.size()) {
            // A file of 10000 bytes gets 10001: the first read can fill 10000, the next finds the
            // end in the byte left. With size 0 the room goes 4096, 8192, 16384. It always ends up
            // larger than the length, so a read of 0 bytes means the end and not a full buffer.
            const std::uint64_t wanted =
                std::max({length * 2, std::uint64_t(found.st_size) + 1, least_piece});
            content.resize(std::min(wanted, most_bytes));
        }
        const auto count = ::read(file.get(), content.data() + length, content.size() - length);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return system_failure();
        if (count == 0) break;
        length += count;
    }
    content.resize(length);
    return content;
}

Result<> append_to_file(const fs::path& path, std::string_view content) {
    const FileTurn turn(path);
    TRY(create_missing_folders(path.parent_path(), 0777));
    const Descriptor file(
        ::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NONBLOCK | O_NOCTTY, 0666));
    // With O_NONBLOCK, a pipe that nobody reads fails here instead of waiting for a reader.
    if (!file) return system_failure();
    struct stat old;
    if (::fstat(file.get(), &old) != 0) return system_failure();
    if (!S_ISREG(old.st_mode)) return fail("Not a regular file");
    const Result<> written = write_all(file.get(), content);
    // If 30 of 50 bytes got into a file of 100 before the disk was full, it is cut back to 100.
    // The caller still gets the failure of the write.
    if (!written && ::ftruncate(file.get(), old.st_size) != 0) return system_failure();
    return written;
}

Result<> create_folder(const fs::path& path) {
    // "a/b/" names the same folder as "a/b".
    const fs::path folder = path.has_filename() ? path : path.parent_path();
    TRY(create_missing_folders(folder.parent_path(), 0777));
    // Unlike for the parents, a folder that is already there is a failure here.
    if (::mkdir(folder.c_str(), 0777) != 0) return system_failure();
    return {};
}

Result<> rename_without_replacing(const fs::path& from, const fs::path& to) {
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return {};
    if (errno != EINVAL && errno != ENOSYS) return system_failure();

    // Some network file systems cannot do it in one step. There a look first is the best that can be had.
    struct stat taken;
    // lstat, so that a link that leads nowhere counts as taken too.
    if (::lstat(to.c_str(), &taken) == 0) return system_failure(EEXIST);
    if (::rename(from.c_str(), to.c_str()) != 0) return system_failure();
    return {};
}

Result<> make_private_folder(const fs::path& path) {
    const fs::path folder = path.has_filename() ? path : path.parent_path();
    TRY(create_missing_folders(folder.parent_path(), private_folder_mode));
    // A folder that exists is fine so far; the checks below decide whether it will do.
    if (::mkdir(folder.c_str(), private_folder_mode) != 0 && errno != EEXIST) return system_failure();

    // In a folder that others can write to, the name may be taken by somebody who wants to read along.
    const Descriptor opened(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    // O_NOFOLLOW refuses a link in the last place of the path, O_DIRECTORY what is no folder.
    if (!opened) return system_failure();
    struct stat found;
    if (::fstat(opened.get(), &found) != 0) return system_failure();
    if (found.st_uid != ::geteuid()) return system_failure(EPERM);
    // One of our own folders that was 0755 is closed to others here. It goes through the
    // descriptor, so it changes the very folder whose owner was checked.
    if ((found.st_mode & 0777) != private_folder_mode && ::fchmod(opened.get(), private_folder_mode) != 0)
        return system_failure();
    return {};
}

void remove_unfinished_files(const fs::path& folder) {
    const auto youngest = fs::file_time_type::clock::now() - std::chrono::hours(1);
    std::error_code unreadable;
    fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, unreadable);
    // An error while stepping on makes the iterator the end one, so the cleaning stops there
    // without a word.
    for (; entry != fs::recursive_directory_iterator(); entry.increment(unreadable)) {
        std::error_code gone;
        // The last check is needed: for a file that has just vanished, last_write_time() gives the
        // earliest time there is, which would pass as old.
        if (entry->path().filename().string().starts_with(unfinished_mark) && entry->is_regular_file(gone) &&
            entry->last_write_time(gone) < youngest && !gone)
            fs::remove(entry->path(), gone);
    }
}

} // namespace zizo
