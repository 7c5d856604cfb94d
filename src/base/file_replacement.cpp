#include "base/file_attributes.h"
#include "base/file_steps.h"
#include "base/file_turn.h"
#include "base/unfinished_file.h"

#include <sys/stat.h>

#include <fcntl.h>

namespace zizo {

namespace {

constexpr mode_t private_folder_mode = 0700, private_file_mode = 0600;

// In a single step.
Result<> put_in_place(UnfinishedFile& content, const fs::path& target, bool replaces, SafeFrom safe_from) {
    if (safe_from == SafeFrom::power_cuts) TRY(content.settle());
    // A rename over a file waits for the disk on some file systems, ten times as long as all the rest. After
    // an exchange it is the old file that lies beside, and goes away.
    if (safe_from == SafeFrom::crashes && replaces &&
        ::renameat2(AT_FDCWD, content.path().c_str(), AT_FDCWD, target.c_str(), RENAME_EXCHANGE) == 0)
        return {};
    if (::rename(content.path().c_str(), target.c_str()) != 0) return system_failure();
    content.moved_away();
    return {};
}

// Without a first line, a shell runs whatever may be run. Where all files may be, their names tell more.
bool is_shell_script(const fs::path& file) {
    const std::string begin = read_file(file, 100).value_or("");
    const std::string_view first_line = std::string_view(begin).substr(0, begin.find('\n'));
    if (first_line.starts_with("#!")) return first_line.contains("sh");
    return file.extension() == ".sh" || (!file.has_extension() && ::access(file.c_str(), X_OK) == 0);
}

} // namespace

struct FileReplacement::State {
    fs::path target;
    UnfinishedFile content;
    std::optional<struct stat> old; // of the file there, if there is one
    Access access;

    mode_t mode() const {
        return access == Access::only_the_owner ? private_file_mode : old->st_mode & 07777;
    }

    // Whether the new file can be all that the old one is, but for its content. After the last write, which
    // would take special rights away. A server's folder may refuse to set any.
    bool becomes_like_the_old() {
        const int file = content.descriptor();
        struct stat ours;
        if (old->st_nlink > 1 || content.path().parent_path() != target.parent_path()) return false;
        if (::fstat(file, &ours) != 0) return false;
        const bool is_owned = ours.st_uid == old->st_uid && ours.st_gid == old->st_gid;
        return (is_owned || ::fchown(file, old->st_uid, old->st_gid) == 0) &&
               carry_attributes(target, file, access) &&
               ((ours.st_mode & 07777) == mode() || ::fchmod(file, mode()) == 0);
    }
};

FileReplacement::FileReplacement(std::unique_ptr<State> state) : state_(std::move(state)) {}
FileReplacement::FileReplacement(FileReplacement&&) noexcept = default;
FileReplacement& FileReplacement::operator=(FileReplacement&&) noexcept = default;
FileReplacement::~FileReplacement() = default;

Result<FileReplacement> FileReplacement::begin(const fs::path& path, Access access) {
    const bool is_private = access == Access::only_the_owner;
    const fs::path target = TRY(follow_links(path));
    const fs::path folder = target.parent_path();
    TRY(create_missing_folders(folder, is_private ? private_folder_mode : 0777));

    struct stat old;
    const bool exists = ::stat(target.c_str(), &old) == 0;
    if (exists) {
        if (S_ISDIR(old.st_mode)) return system_failure(EISDIR);
        if (!S_ISREG(old.st_mode)) return fail("Not a regular file");
        // A rename would not ask for the right to write into the file.
        if (::faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS) != 0) return system_failure();
    }
    auto beside = UnfinishedFile::create(folder, exists || is_private ? private_file_mode : 0666);
    // The folder may be closed to us, and the file not.
    UnfinishedFile content = beside || !exists ? TRY(std::move(beside))
                                               : TRY(UnfinishedFile::create(std::nullopt, private_file_mode));
    return FileReplacement(std::unique_ptr<State>(
        new State{target, std::move(content), exists ? std::optional(old) : std::nullopt, access}));
}

Result<> FileReplacement::append(std::string_view content) { return state_->content.append(content); }

Result<> FileReplacement::finish(SafeFrom safe_from) {
    auto& [target, content, old, access] = *state_;
    const FileTurn turn(target);
    if (!old) return put_in_place(content, target, false, safe_from);
    // A mounted file can't be replaced, nor another user's in a folder like /tmp.
    if (state_->becomes_like_the_old() && put_in_place(content, target, true, safe_from)) return {};
    TRY(content.pour_into(target));
    (void)::chmod(target.c_str(), state_->mode()); // a write may take special rights away
    return {};
}

Result<> replace_file(const fs::path& path, std::string_view content, Access access, SafeFrom safe_from) {
    FileReplacement replacement = TRY(FileReplacement::begin(path, access));
    TRY(replacement.append(content));
    return replacement.finish(safe_from);
}

Result<> write_into_file(const fs::path& path, std::string_view content) {
    const fs::path target = TRY(follow_links(path));
    const FileTurn turn(target);
    if (is_there(target) && !is_shell_script(target)) {
        auto whole = UnfinishedFile::create(std::nullopt, private_file_mode);
        if (whole && whole->append(content) && whole->pour_into(target)) return {};
    }
    return replace_file(target, content);
}

Result<> create_file(const fs::path& path, std::string_view content) {
    TRY(create_missing_folders(path.parent_path(), 0777));
    UnfinishedFile beside = TRY(UnfinishedFile::create(path.parent_path(), 0666));
    TRY(beside.append(content));
    TRY(beside.settle());
    TRY(rename_without_replacing(beside.path(), path));
    beside.moved_away();
    return {};
}

} // namespace zizo
