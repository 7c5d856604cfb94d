/*
 * Makes and compares copies of files, and puts a copy back where something else may stand by now.
 * Within a disk this trades names, so the path does not hold half a file on the way; across disks
 * the copy is first made beside the path. Where a trade is not asked for or fails, put_back()
 * writes into the file that is there. What stood at the path can be kept under another name.
 */
#include "agent/state/file_copies.h"

#include "base/descriptor.h"
#include "base/encoding.h"
#include "base/file_attributes.h"
#include "base/file_identity.h"
#include "base/file_names.h"
#include "workspace/git/git.h"

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>

namespace zizo {

namespace {

Result<> result_of(std::error_code failure) {
    return failure ? Result<>(fail(system_error_text(failure.value()))) : Result<>{};
}

bool is_file(const fs::path& path) {
    std::error_code unknown;
    return fs::is_regular_file(fs::symlink_status(path, unknown));
}

// As far as we may.
void copy_attributes(const fs::path& from, const fs::path& to) {
    const Descriptor file(::open(to.c_str(), O_RDONLY | O_CLOEXEC));
    if (file) (void)carry_attributes(from, file.get(), Access::as_it_was);
}

// Old pictures have no other date. In a project, an old time would hide from the next build that it is
// another.
void copy_time(const fs::path& from, const fs::path& to) {
    std::error_code unknown;
    const auto time = fs::last_write_time(from, unknown);
    if (!unknown) fs::last_write_time(to, time, unknown);
}

void let_next_build_see(const fs::path& file) {
    std::error_code unknown;
    // Links are left alone, and so is a file outside a repository, which keeps its old date.
    if (is_file(file) && !repository_around(file).empty())
        fs::last_write_time(file, fs::file_time_type::clock::now(), unknown);
}

// Within a disk. A folder may hold what others have put there.
bool trade_places(const fs::path& path, const fs::path& copy) {
    if (!name_is_taken(path)) return ::rename(copy.c_str(), path.c_str()) == 0;
    // The exchange leaves what stood at the path under the copy's name, from where it can be kept
    // or traded back.
    return !is_folder(path) &&
           ::renameat2(AT_FDCWD, copy.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) == 0;
}

// In one step: a full disk leaves what is there.
bool take_place_of(const fs::path& path, const fs::path& copy, const fs::path& aside) {
    if (!trade_places(path, copy)) return false;
    const bool is_kept = aside.empty() || move_aside(copy, aside);
    if (!is_kept) trade_places(path, copy);
    std::error_code is_gone;
    if (is_kept) fs::remove(copy, is_gone);
    return is_kept;
}

} // namespace

std::uint64_t size_of_all(const fs::path& path) {
    if (!is_folder(path)) return is_file(path) ? identity_of(path, LastLink::stays).size : 0;
    std::uint64_t size = 0;
    std::error_code unreadable;
    // Links are not followed. An error ends the walk and the sum so far is returned, so it may be
    // too small.
    for (fs::recursive_directory_iterator inner(path, unreadable), end; !unreadable && inner != end;
         inner.increment(unreadable))
        if (is_file(*inner)) size += identity_of(*inner, LastLink::stays).size;
    return size;
}

std::optional<std::string> hash_of_file(const fs::path& path) {
    constexpr std::uint64_t largest = 64 * 1024 * 1024;
    const auto content = read_file(path, largest);
    // A missing file gives an empty text, which no hash is; none means that the content could not
    // be read or reaches 64 MiB.
    if (!content && !is_there(path)) return "";
    return content && content->size() < largest ? std::optional(hash_of(*content)) : std::nullopt;
}

std::string hash_of(std::string_view content) { return hex_encode(sha256(content)); }

bool have_same_content(const fs::path& file, const fs::path& other) {
    // Without O_NONBLOCK, opening a named pipe would wait for a writer.
    const Descriptor one(::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)),
        two(::open(other.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    std::error_code unknown;
    const std::uintmax_t size = one && two ? fs::file_size(file, unknown) : 0;
    if (!one || !two || unknown || size != fs::file_size(other, unknown)) return false;
    std::string piece(std::min<std::uintmax_t>(size, 1 << 20), 0), same = piece;
    for (std::uintmax_t left = size; left > 0;) {
        const ssize_t read = ::read(one.get(), piece.data(), piece.size());
        // Whole buffers are compared even after a short last read: at 1.5 MiB the second read
        // fills half of each, and the rest still holds the equal bytes of the first.
        if (read <= 0 || ::read(two.get(), same.data(), same.size()) != read || piece != same) return false;
        left -= std::min<std::uintmax_t>(left, read);
    }
    return true;
}

Result<> copy_for_later(const fs::path& from, const fs::path& to) {
    std::error_code failure, ignored;
    fs::copy(from, to, fs::copy_options::copy_symlinks, failure);
    // A file that was there before was not made by this call, so it is left.
    if (failure && failure != std::errc::file_exists)
        fs::remove(to, ignored); // half would pass for the whole
    if (failure || !is_file(to)) return result_of(failure);
    copy_attributes(from, to);
    copy_time(from, to);
    return {};
}

Result<> move_aside(const fs::path& from, const fs::path& to) {
    if (::rename(from.c_str(), to.c_str()) == 0) return {};
    // A rename cannot cross disks. The source is removed only after a complete copy, and unlike
    // rename() this way does not replace a file at the target.
    TRY(copy_for_later(from, to));
    std::error_code failure;
    fs::remove(from, failure);
    return result_of(failure);
}

Result<> put_back(const fs::path& path, const fs::path& copy, const fs::path& aside, Under names) {
    std::error_code unknown;
    fs::create_directories(path.parent_path(), unknown);
    if (is_file(path) && is_file(copy)) copy_attributes(path, copy);
    if (names == Under::its_name || !name_is_taken(path)) {
        const fs::path beside = path.parent_path() / ("." + random_uuid());
        // The first way uses up the copy itself; the second, which also works from another disk,
        // leaves it and uses up the one beside the path.
        const bool is_back = take_place_of(path, copy, aside) ||
                             (copy_for_later(copy, beside) && take_place_of(path, beside, aside));
        fs::remove(beside, unknown);
        if (is_back) let_next_build_see(path);
        if (is_back) return {};
    }
    if (fs::is_symlink(copy, unknown)) return fail(system_error_text(EACCES));
    // What is there is kept, and the copy read, before the path is written, so a failure in either
    // leaves the file as it is.
    if (!aside.empty()) TRY(copy_for_later(path, aside));
    TRY(write_into_file(path, TRY(read_file(copy))));
    copy_time(copy, path);
    // Has to follow copy_time(): in a repository it replaces the old date just set.
    let_next_build_see(path);
    return {};
}

} // namespace zizo
