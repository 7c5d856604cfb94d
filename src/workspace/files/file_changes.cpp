/*
 * Carries out the changes that a user makes to files: saving, creating, renaming, moving to the
 * trash, and handing a path to the desktop. Saving a text goes through write_text, which keeps the
 * encoding of the old file and refuses what would lose letters, while decoded base64 goes straight
 * to write_file_bytes. Creating and renaming try first and look for the reason only after a
 * failure. Paths pass through path_shown_as before they are used on the disk, while most messages
 * keep the caller's spelling.
 */
#include "workspace/files/file_changes.h"

#include "base/encoding.h"
#include "base/file_names.h"
#include "base/file_text.h"
#include "base/file_turn.h"
#include "base/text.h"
#include "base/text_in_file.h"
#include "platform/desktop_files.h"
#include "platform/external_programs.h"
#include "platform/folders.h"

#include <fmt/format.h>

namespace zizo {

namespace {

// The attempt comes first and replaces nothing, so nothing can slip in between a look and the change.
Result<> under_a_new_name(const Result<>& attempt, const fs::path& name, std::string_view failure) {
    if (attempt) return {};
    if (name_is_taken(name)) return fail("A file or folder with that name already exists.");
    return fail(fmt::format("{}: {}", failure, attempt.error().sentence));
}

Result<> write_file_bytes(const fs::path& path, std::string_view bytes) {
    std::error_code error;
    // Links are resolved first, so that the folder checked is the one where the bytes will really
    // go. A missing folder is refused here and not made. A bare name may have no folder part, and
    // then there is nothing to check.
    const fs::path folder = fs::weakly_canonical(path, error).parent_path();
    if (error) return fail(system_error_text(error.value()));
    if (!folder.empty() && !is_there(folder)) return fail(system_error_text(ENOENT));
    return write_into_file(path, bytes);
}

Result<> write_text(const fs::path& path, std::string_view text) {
    // Lives until the function returns, so it spans both the reading of the old bytes and the
    // writing of the new ones. It has to come before the read.
    const FileTurn turn(path);
    // A file that does not exist yet counts as empty, so new files take the same way as old ones.
    const std::string old = read_file(path).value_or("");
    const FileEncoding encoding = encoding_of(old);
    const std::string older = older_character_set(old);
    const auto encoded = [&](std::string_view content) -> Result<std::string> {
        auto bytes = encode_for_file(content, old);
        if (!bytes)
            return fail(fmt::format("it is stored as {}, which lacks some of these letters.", older),
                        FailureKind::refused);
        // The mark is copied from the old bytes, so a file that began with one keeps it and one
        // without gets none at this step.
        bytes->insert(0, old, 0, encoding.mark_bytes);
        // Without a mark, UTF-16 is only known while it is Latin.
        if (encoding_of(*bytes).kind != encoding.kind) bytes->insert(0, "\xFF\xFE");
        return std::move(*bytes);
    };
    // What could not be read was shown as U+FFFD, and that would take the place of the real letters.
    if (text.contains("\uFFFD") || !older.empty())
        if (encoded(text_in_file(old)).value_or("") != old)
            return fail("some of its characters could not be read, and saving would destroy them.");
    return write_file_bytes(path, TRY(encoded(text)));
}

// Puts the path in front of the reason but keeps the kind, so that callers can still tell a
// refusal from other failures.
Result<> saved(const Result<>& attempt, const std::string& path) {
    if (attempt) return {};
    return fail(fmt::format("Could not write {}: {}", path, attempt.error().sentence), attempt.error().kind);
}

// `given` is what the user knows it by. Only a whole path cannot be taken for an option or an address.
Result<> check_for_the_desktop(const fs::path& path, std::string_view given) {
    // Comes before the look at the disk, where a relative path would depend on the current folder.
    if (!path.is_absolute()) return fail(fmt::format("Not an absolute path: {}", given));
    if (!is_there(path)) return fail("Nothing exists at " + path.string());
    return {};
}

} // namespace

Result<> fs_write_text_file(const std::string& path, const std::string& content) {
    return saved(write_text(path_shown_as(path), content), path);
}

Result<> fs_write_base64(const std::string& path, const std::string& b64) {
    // Decoded before the file is touched, so bad base64 changes nothing. The bytes are written as
    // they are, whatever encoding the old content had.
    const std::string bytes = TRY(base64_decode_std(b64));
    return saved(write_file_bytes(path_shown_as(path), bytes), path);
}

Result<> fs_create_file(const std::string& path) {
    return under_a_new_name(create_file(path_shown_as(path)), path, "Could not create " + path);
}

Result<> fs_create_dir(const std::string& path) {
    return under_a_new_name(create_folder(path_shown_as(path)), path, "Could not create " + path);
}

Result<> fs_rename(const std::string& from, const std::string& to) {
    // The same path is used for the attempt and for the question whether the name is taken.
    const fs::path now = path_shown_as(to);
    return under_a_new_name(rename_without_replacing(path_shown_as(from), now), now, "Could not rename");
}

Result<> fs_delete(const std::string& shown) {
    const fs::path path = path_shown_as(shown);
    // Asked first to give a plain answer. If the move to the trash fails, the file stays; it is
    // not deleted for good instead.
    if (!name_is_taken(path)) return fail("It no longer exists.");
    if (const auto moved = move_to_trash(path); !moved)
        return fail("Could not delete: " + moved.error().sentence);
    return {};
}

Result<> reveal_in_explorer(const std::string& path, std::stop_token stop) {
    std::string given(trim(path));
    // Quotes around a pasted path go, those at the end first. If there is nothing but quotes, npos
    // + 1 is 0 and the text becomes empty.
    given.erase(given.find_last_not_of('"') + 1).erase(0, given.find_first_not_of('"'));
    const std::string home = user_folder(UserFolder::home).value_or("").string();
    // Only a "~" at the very start stands for the home folder, while the variable is replaced
    // wherever it occurs. A path with neither stays equal to `given` and keeps its backslashes,
    // which may belong to a real name.
    std::string expanded =
        given.starts_with('~') ? home + given.substr(1) : replace_all(given, "%USERPROFILE%", home);
    // A model that thinks of Windows writes "~\Documents".
    if (expanded != given && !is_there(expanded)) expanded = replace_all(expanded, "\\", "/");
    const fs::path place = path_shown_as(expanded);
    TRY(check_for_the_desktop(place, given));
    return show_in_file_manager(place, std::move(stop));
}

Result<> fs_open_default(const std::string& shown, std::stop_token stop) {
    const fs::path path = path_shown_as(shown);
    // Nothing is handed to the desktop unless the path is absolute and something exists there.
    TRY(check_for_the_desktop(path, shown));
    TRY(open_without_running(path, std::move(stop)));
    return {};
}

} // namespace zizo
