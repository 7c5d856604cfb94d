#include "base/files.h"

#include "base/descriptor.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <random>
#include <unistd.h>

namespace zizo {

namespace {

constexpr mode_t private_folder_mode = 0700, private_file_mode = 0600;
constexpr std::string_view unfinished_mark = ".zizo-"; // in front of a file that is still being written

std::unexpected<Failure> system_failure(int error_number = errno) {
    return fail(system_error_text(error_number));
}

Result<> write_all(int file, std::string_view content) {
    while (!content.empty()) {
        const auto written = ::write(file, content.data(), content.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return system_failure();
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
    if (::mkdir(folder.c_str(), mode) != 0 && errno != EEXIST) return system_failure();
    return {};
}

// Where the content really lies. A link whose target is gone names the file to be created.
Result<fs::path> follow_links(fs::path path) {
    constexpr int most_links = 40; // as the system has it
    for (int links = 0; links < most_links; ++links) {
        std::error_code no_link;
        const fs::path target = fs::read_symlink(path, no_link);
        if (no_link) return path;
        path = path.parent_path() / target;
    }
    return system_failure(ELOOP);
}

// A full copy under another name in the same folder, which takes the place of the real one in a single step.
class FileBeside {
public:
    static Result<FileBeside> create(const fs::path& path, mode_t mode) {
        FileBeside beside;
        TRY(beside.open(path.parent_path(), mode));
        return beside;
    }

    Result<> append(std::string_view content) { return write_all(file_.get(), content); }
    Result<> settle() { return ::fsync(file_.get()) == 0 ? Result<>{} : system_failure(); }

    // Becomes like the file that it will replace. After the last write, which would take special rights away.
    Result<> take_over(const struct stat& old, mode_t mode) {
        struct stat ours;
        if (::fstat(file_.get(), &ours) != 0) return system_failure();
        // Only root can give a file away. A group that we cannot keep must not hand its rights to another
        // one.
        if (ours.st_uid != old.st_uid || ours.st_gid != old.st_gid) {
            const bool kept_group = ::fchown(file_.get(), old.st_uid, old.st_gid) == 0 ||
                                    ::fchown(file_.get(), -1, old.st_gid) == 0;
            if (!kept_group) mode &= ~S_IRWXG;
        }
        if (::fchmod(file_.get(), mode) != 0) return system_failure();
        return {};
    }

    FileBeside(FileBeside&& other) noexcept
        : path_(std::exchange(other.path_, fs::path())), file_(std::move(other.file_)) {}
    ~FileBeside() {
        if (!path_.empty()) ::unlink(path_.c_str());
    }

    const fs::path& path() const { return path_; }
    void moved_away() { path_.clear(); }

private:
    FileBeside() = default;

    Result<> open(const fs::path& folder, mode_t mode) {
        std::random_device random;
        while (true) {
            const fs::path path = folder / fmt::format("{}{:08x}{:08x}", unfinished_mark, random(), random());
            file_ = Descriptor(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
            if (file_) {
                path_ = path;
                return {};
            }
            if (errno != EEXIST) return system_failure();
        }
    }

    fs::path path_;
    Descriptor file_;
};

} // namespace

std::string system_error_text(int error_number) {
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

struct FileReplacement::State {
    fs::path target;
    FileBeside beside;
    std::optional<struct stat> old; // of the file there, if there is one
    mode_t mode;
};

FileReplacement::FileReplacement(std::unique_ptr<State> state) : state_(std::move(state)) {}
FileReplacement::FileReplacement(FileReplacement&&) noexcept = default;
FileReplacement& FileReplacement::operator=(FileReplacement&&) noexcept = default;
FileReplacement::~FileReplacement() = default;

Result<FileReplacement> FileReplacement::begin(const fs::path& path, Access access) {
    const bool is_private = access == Access::only_the_owner;
    const fs::path target = TRY(follow_links(path));
    TRY(create_missing_folders(target.parent_path(), is_private ? private_folder_mode : 0777));

    struct stat old;
    const bool exists = ::stat(target.c_str(), &old) == 0;
    if (exists) {
        if (S_ISDIR(old.st_mode)) return system_failure(EISDIR);
        if (!S_ISREG(old.st_mode)) return fail("Not a regular file");
        // A rename would not ask for the right to write into the file.
        if (::faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS) != 0) return system_failure();
    }
    const mode_t mode = is_private ? private_file_mode : exists ? old.st_mode & 07777 : 0666;
    FileBeside beside = TRY(FileBeside::create(target, exists ? private_file_mode : mode));
    return FileReplacement(std::unique_ptr<State>(
        new State{target, std::move(beside), exists ? std::optional(old) : std::nullopt, mode}));
}

Result<> FileReplacement::append(std::string_view content) { return state_->beside.append(content); }

Result<> FileReplacement::finish(SafeFrom safe_from) {
    if (state_->old) TRY(state_->beside.take_over(*state_->old, state_->mode));
    if (safe_from == SafeFrom::power_cuts) TRY(state_->beside.settle());
    const char *beside = state_->beside.path().c_str(), *target = state_->target.c_str();
    // A rename over a file waits for the disk on some file systems, ten times as long as all the rest. After
    // an exchange it is the old file that lies beside, and goes away.
    if (safe_from == SafeFrom::crashes && state_->old &&
        ::renameat2(AT_FDCWD, beside, AT_FDCWD, target, RENAME_EXCHANGE) == 0)
        return {};
    if (::rename(beside, target) != 0) return system_failure();
    state_->beside.moved_away();
    return {};
}

Result<> replace_file(const fs::path& path, std::string_view content, Access access, SafeFrom safe_from) {
    FileReplacement replacement = TRY(FileReplacement::begin(path, access));
    TRY(replacement.append(content));
    return replacement.finish(safe_from);
}

Result<> append_to_file(const fs::path& path, std::string_view content) {
    TRY(create_missing_folders(path.parent_path(), 0777));
    const Descriptor file(
        ::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NONBLOCK | O_NOCTTY, 0666));
    if (!file) return system_failure();
    struct stat old;
    if (::fstat(file.get(), &old) != 0) return system_failure();
    if (!S_ISREG(old.st_mode)) return fail("Not a regular file");
    const Result<> written = write_all(file.get(), content);
    if (!written && ::ftruncate(file.get(), old.st_size) != 0) return system_failure();
    return written;
}

Result<> create_file(const fs::path& path, std::string_view content) {
    TRY(create_missing_folders(path.parent_path(), 0777));
    FileBeside beside = TRY(FileBeside::create(path, 0666));
    TRY(beside.append(content));
    TRY(beside.settle());
    TRY(rename_without_replacing(beside.path(), path));
    beside.moved_away();
    return {};
}

Result<> create_folder(const fs::path& path) {
    // "a/b/" names the same folder as "a/b".
    const fs::path folder = path.has_filename() ? path : path.parent_path();
    TRY(create_missing_folders(folder.parent_path(), 0777));
    if (::mkdir(folder.c_str(), 0777) != 0) return system_failure();
    return {};
}

Result<> rename_without_replacing(const fs::path& from, const fs::path& to) {
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return {};
    if (errno != EINVAL && errno != ENOSYS) return system_failure();

    // Some network file systems cannot do it in one step. There a look first is the best that can be had.
    struct stat taken;
    if (::lstat(to.c_str(), &taken) == 0) return system_failure(EEXIST);
    if (::rename(from.c_str(), to.c_str()) != 0) return system_failure();
    return {};
}

Result<> make_private_folder(const fs::path& path) {
    const fs::path folder = path.has_filename() ? path : path.parent_path();
    TRY(create_missing_folders(folder.parent_path(), private_folder_mode));
    if (::mkdir(folder.c_str(), private_folder_mode) != 0 && errno != EEXIST) return system_failure();

    // In a folder that others can write to, the name may be taken by somebody who wants to read along.
    const Descriptor opened(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!opened) return system_failure();
    struct stat found;
    if (::fstat(opened.get(), &found) != 0) return system_failure();
    if (found.st_uid != ::geteuid()) return system_failure(EPERM);
    if ((found.st_mode & 0777) != private_folder_mode && ::fchmod(opened.get(), private_folder_mode) != 0)
        return system_failure();
    return {};
}

void remove_unfinished_files(const fs::path& folder) {
    const auto youngest = fs::file_time_type::clock::now() - std::chrono::hours(1);
    std::error_code unreadable;
    fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, unreadable);
    for (; entry != fs::recursive_directory_iterator(); entry.increment(unreadable)) {
        std::error_code gone;
        if (entry->path().filename().string().starts_with(unfinished_mark) && entry->is_regular_file(gone) &&
            entry->last_write_time(gone) < youngest && !gone)
            fs::remove(entry->path(), gone);
    }
}

} // namespace zizo
