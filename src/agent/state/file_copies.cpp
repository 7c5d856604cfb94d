#include "agent/state/file_copies.h"

#include "base/descriptor.h"
#include "base/encoding.h"
#include "base/file_attributes.h"
#include "base/file_names.h"
#include "workspace/git/git.h"

#include <algorithm>
#include <fcntl.h>
#include <ranges>
#include <unistd.h>
#include <utility>
#include <vector>

namespace zizo {

namespace {

Result<> result_of(std::error_code failure) {
    return failure ? Result<>(fail(system_error_text(failure.value()))) : Result<>{};
}

// As far as we may.
void copy_attributes(const fs::path& from, const fs::path& to) {
    const Descriptor file(::open(to.c_str(), O_RDONLY | O_CLOEXEC));
    if (file) (void)carry_attributes(from, file.get(), Access::as_it_was);
}

// Old pictures have no other date.
void copy_time(const fs::path& from, const fs::path& to) {
    std::error_code unknown;
    const auto time = fs::last_write_time(from, unknown);
    if (!unknown) fs::last_write_time(to, time, unknown);
}

Result<> copy_file(const fs::path& from, const fs::path& to, Links links) {
    std::error_code failure;
    if (links == Links::stay && fs::is_symlink(from, failure)) {
        fs::copy_symlink(from, to, failure);
        return result_of(failure);
    }
    (void)fs::copy_file(from, to, failure);
    if (failure) {
        std::error_code ignored; // half of it would pass for the whole
        if (failure != std::errc::file_exists) fs::remove(to, ignored);
        return result_of(failure);
    }
    copy_attributes(from, to);
    copy_time(from, to);
    return {};
}

// Pipes and sockets hold nothing. What is there already stays.
Result<> copy_tree(const fs::path& from, const fs::path& to) {
    std::error_code failure;
    fs::create_directories(to, failure);
    if (failure) return result_of(failure);
    std::vector<std::pair<fs::path, fs::path>> folders = {{from, to}};
    for (fs::recursive_directory_iterator entry(from, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        const fs::path copy = to / entry->path().lexically_relative(from);
        const fs::file_type type = entry->symlink_status(failure).type();
        if (type == fs::file_type::directory) {
            fs::create_directories(copy, failure);
            folders.emplace_back(*entry, copy);
        } else if ((type == fs::file_type::regular || type == fs::file_type::symlink) &&
                   !name_is_taken(copy)) {
            TRY(copy_file(*entry, copy, Links::stay));
        }
    }
    // When all lies in them: each new file changes their time.
    for (const auto& [folder, copy] : folders | std::views::reverse) {
        std::error_code unknown;
        const fs::perms mode = fs::status(folder, unknown).permissions() | fs::perms::owner_all;
        if (!unknown) fs::permissions(copy, mode, unknown);
        copy_time(folder, copy);
    }
    return result_of(failure);
}

bool is_folder(const fs::path& path) {
    std::error_code unknown;
    return fs::symlink_status(path, unknown).type() == fs::file_type::directory;
}

} // namespace

std::uint64_t size_of_all(const fs::path& path) {
    std::error_code unknown;
    if (!is_folder(path)) {
        const std::uint64_t size = fs::is_symlink(path, unknown) ? 0 : fs::file_size(path, unknown);
        return unknown ? 0 : size;
    }
    std::uint64_t size = 0;
    for (fs::recursive_directory_iterator entry(path, unknown), end; !unknown && entry != end;
         entry.increment(unknown)) {
        std::error_code gone;
        const bool is_file = entry->symlink_status(gone).type() == fs::file_type::regular;
        const std::uint64_t its_size = is_file ? entry->file_size(gone) : 0;
        if (!gone) size += its_size;
    }
    return size;
}

std::optional<std::string> hash_of_file(const fs::path& path) {
    constexpr std::uint64_t largest = 64 * 1024 * 1024;
    if (!is_there(path)) return "";
    const auto content = read_file(path, largest);
    return content && content->size() < largest ? std::optional(hex_encode(sha256(*content))) : std::nullopt;
}

Result<> copy_for_later(const fs::path& from, const fs::path& to, Links links) {
    return is_folder(from) ? copy_tree(from, to) : copy_file(from, to, links);
}

Result<> put_back(const fs::path& path, const fs::path& copy, Under names) {
    std::error_code failure;
    fs::create_directories(path.parent_path(), failure);
    if (is_folder(copy)) return copy_tree(copy, path);
    const bool has_another = fs::hard_link_count(path, failure) > 1 && names == Under::its_name;
    if (name_is_taken(path) && !is_folder(path) &&
        (fs::is_symlink(copy, failure) || fs::is_symlink(path, failure) || has_another)) {
        // In one step: a full disk leaves what is there.
        const fs::path beside = path.parent_path() / ("." + random_uuid());
        TRY(put_back(beside, copy));
        fs::rename(beside, path, failure);
        if (failure) ::unlink(beside.c_str());
        return result_of(failure);
    }
    if (fs::is_symlink(copy, failure)) return copy_file(copy, path, Links::stay);
    const std::string content = TRY(read_file(copy));
    if (is_there(path)) {
        TRY(replace_file(path, content));
    } else {
        TRY(replace_file(path, content, Access::only_the_owner));
        copy_attributes(copy, path);
        fs::permissions(path, fs::status(copy).permissions(), failure);
    }
    // In a project the next build has to see that it is another.
    if (repository_around(path).empty()) copy_time(copy, path);
    return result_of(failure);
}

} // namespace zizo
