#include "agent/state/file_copies.h"

#include "base/descriptor.h"
#include "base/encoding.h"
#include "base/file_attributes.h"
#include "base/file_names.h"
#include "workspace/git/git.h"

#include <algorithm>
#include <array>
#include <fcntl.h>
#include <fstream>
#include <ranges>
#include <span>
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

// In a project, where an old time would hide that it is another.
void let_next_build_see(const fs::path& file) {
    std::error_code unknown;
    if (fs::is_regular_file(fs::symlink_status(file, unknown)) && !repository_around(file).empty())
        fs::last_write_time(file, fs::file_time_type::clock::now(), unknown);
}

bool is_file_with_one_name(const fs::path& path) {
    std::error_code unknown;
    return fs::is_regular_file(fs::symlink_status(path, unknown)) && fs::hard_link_count(path, unknown) == 1;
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
    const auto content = read_file(path, largest);
    if (!content && !is_there(path)) return "";
    return content && content->size() < largest ? std::optional(hash_of(*content)) : std::nullopt;
}

std::string hash_of(std::string_view content) { return hex_encode(sha256(content)); }

bool have_same_content(const fs::path& file, const fs::path& other) {
    std::error_code unknown;
    if (fs::file_size(file, unknown) != fs::file_size(other, unknown) || unknown) return false;
    std::ifstream one(file, std::ios::binary), two(other, std::ios::binary);
    std::array<char, 32 * 1024> piece{}, same{};
    while (one && two) {
        one.read(piece.data(), piece.size());
        two.read(same.data(), same.size());
        if (!std::ranges::equal(std::span(piece).first(one.gcount()), std::span(same).first(two.gcount())))
            return false;
    }
    return one.eof() && two.eof();
}

Result<> copy_for_later(const fs::path& from, const fs::path& to, Links links) {
    return is_folder(from) ? copy_tree(from, to) : copy_file(from, to, links);
}

bool take_place_of(const fs::path& path, const fs::path& copy, const fs::path& aside) {
    if (!is_file_with_one_name(path)) return false;
    if (copy.empty()) return ::rename(path.c_str(), aside.c_str()) == 0;
    if (!is_file_with_one_name(copy)) return false;
    copy_attributes(path, copy);
    if (::renameat2(AT_FDCWD, copy.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) != 0) return false;
    let_next_build_see(path);
    (void)::rename(copy.c_str(), aside.c_str());
    return true;
}

Result<> put_back(const fs::path& path, const fs::path& copy, Under names) {
    std::error_code failure;
    fs::create_directories(path.parent_path(), failure);
    if (!name_is_taken(path) && ::rename(copy.c_str(), path.c_str()) == 0) {
        let_next_build_see(path);
        return {};
    }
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
        TRY(replace_file(path, content, Access::as_it_was, SafeFrom::crashes));
    } else {
        TRY(replace_file(path, content, Access::only_the_owner, SafeFrom::crashes));
        copy_attributes(copy, path);
        fs::permissions(path, fs::status(copy).permissions(), failure);
    }
    copy_time(copy, path);
    let_next_build_see(path);
    return result_of(failure);
}

} // namespace zizo
