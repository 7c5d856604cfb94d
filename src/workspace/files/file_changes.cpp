#include "workspace/files/file_changes.h"

#include "base/descriptor.h"
#include "base/encoding.h"
#include "base/file_text.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/desktop_files.h"
#include "platform/external_programs.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <fcntl.h>

namespace zizo {

namespace {

// A link that leads nowhere has its name, too.
bool name_is_taken(const fs::path& path) {
    std::error_code unknown;
    return fs::exists(fs::symlink_status(path, unknown));
}

// The attempt comes first and replaces nothing, so nothing can slip in between a look and the change.
Result<> under_a_new_name(const Result<>& attempt, const fs::path& name, std::string_view failure) {
    if (attempt) return {};
    if (name_is_taken(name)) return fail("A file or folder with that name already exists.");
    return fail(fmt::format("{}: {}", failure, attempt.error().sentence));
}

// The room is taken first, so that a full disk refuses before the old content is touched.
Result<> write_in_place(const fs::path& path, std::string_view bytes) {
    const Descriptor file(::open(path.c_str(), O_WRONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    if (!file) return fail(system_error_text(errno));
    if (!bytes.empty() && ::fallocate(file.get(), FALLOC_FL_KEEP_SIZE, 0, bytes.size()) != 0 &&
        errno != EOPNOTSUPP)
        return fail(system_error_text(errno));
    for (std::string_view rest = bytes; !rest.empty();) {
        const auto written = ::write(file.get(), rest.data(), rest.size());
        if (written < 0) return fail(system_error_text(errno));
        rest.remove_prefix(written);
    }
    if (::ftruncate(file.get(), bytes.size()) != 0 || ::fsync(file.get()) != 0)
        return fail(system_error_text(errno));
    return {};
}

Result<> write_file_bytes(const fs::path& path, std::string_view bytes) {
    std::error_code error;
    const fs::path folder = fs::weakly_canonical(path, error).parent_path();
    if (error) return fail(system_error_text(error.value()));
    if (!folder.empty() && !is_there(folder)) return fail(system_error_text(ENOENT));
    const bool has_room_beside = ::faccessat(AT_FDCWD, folder.c_str(), W_OK, AT_EACCESS) == 0;
    if (!has_room_beside && fs::is_regular_file(path, error)) return write_in_place(path, bytes);
    return replace_file(path, bytes);
}

Result<> write_text(const fs::path& path, std::string_view text) {
    const std::string head = read_file(path, 3).value_or("");
    if (const FileEncoding encoding = encoding_of(head); encoding.mark_bytes > 0)
        return write_file_bytes(path,
                                head.substr(0, encoding.mark_bytes) + encode_file_text(text, encoding.kind));
    // What could not be read was shown as U+FFFD, and that would take the place of the real letters.
    if (text.contains("\uFFFD") && !is_valid_utf8(read_file(path).value_or("")))
        return fail("it is not in UTF-8, and saving would destroy the characters that could not be read.");
    return write_file_bytes(path, text);
}

Result<> saved(const Result<>& attempt, const std::string& path) {
    if (attempt) return {};
    return fail(fmt::format("Could not write {}: {}", path, attempt.error().sentence));
}

// `given` is what the user knows it by. Only a whole path cannot be taken for an option or an address.
Result<> check_for_the_desktop(const fs::path& path, std::string_view given) {
    if (!path.is_absolute()) return fail(fmt::format("Not an absolute path: {}", given));
    if (!is_there(path)) return fail("Nothing exists at " + path.string());
    return {};
}

} // namespace

Result<> fs_write_text_file(const std::string& path, const std::string& content) {
    return saved(write_text(path, content), path);
}

Result<> fs_write_base64(const std::string& path, const std::string& b64) {
    const std::string bytes = TRY(base64_decode_std(b64));
    return saved(write_file_bytes(path, bytes), path);
}

Result<> fs_create_file(const std::string& path) {
    return under_a_new_name(create_file(path), path, "Could not create " + path);
}

Result<> fs_create_dir(const std::string& path) {
    return under_a_new_name(create_folder(path), path, "Could not create " + path);
}

Result<> fs_rename(const std::string& from, const std::string& to) {
    return under_a_new_name(rename_without_replacing(from, to), to, "Could not rename");
}

Result<> fs_delete(const std::string& path) {
    if (!name_is_taken(path)) return fail("It no longer exists.");
    if (const auto moved = move_to_trash(path); !moved)
        return fail("Could not delete: " + moved.error().sentence);
    return {};
}

Result<> reveal_in_explorer(const std::string& path, std::stop_token stop) {
    std::string given(trim(path));
    given.erase(given.find_last_not_of('"') + 1).erase(0, given.find_first_not_of('"'));
    const std::string home = user_folder(UserFolder::home).value_or("").string();
    std::string expanded =
        given.starts_with('~') ? home + given.substr(1) : replace_all(given, "%USERPROFILE%", home);
    // A model that thinks of Windows writes "~\Documents".
    if (expanded != given && !is_there(expanded)) expanded = replace_all(expanded, "\\", "/");
    TRY(check_for_the_desktop(expanded, given));
    return show_in_file_manager(expanded, std::move(stop));
}

Result<> fs_open_default(const std::string& path, std::stop_token stop) {
    TRY(check_for_the_desktop(path, path));
    return open_without_running(path, std::move(stop));
}

} // namespace zizo
