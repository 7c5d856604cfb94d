/*
 * Answers questions about paths and finds the real file behind a name that was changed on its way
 * through text. path_shown_as() walks down name by name and, where the written name isn't there,
 * compares the folder's entries by composed_name(), which makes both sides valid UTF-8 in composed
 * form. Errors of the file system don't come out: the checks for a kind or a name then say false.
 */
#include "base/file_names.h"

#include "base/folder_entries.h"
#include "base/text.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

#include <algorithm>

namespace zizo {

namespace {

bool is_ascii(std::string_view text) {
    return std::ranges::none_of(text, [](unsigned char byte) { return byte >= 0x80; });
}

// Itself when there is none, or when it could be several.
std::string name_shown_as(const fs::path& folder, const std::string& shown) {
    if (is_ascii(shown) || name_is_taken(folder / shown)) return shown;
    std::vector<std::string> found;
    const std::string wanted = composed_name(shown);
    for (const fs::path& entry : entries_in(folder))
        if (std::string name = entry.filename(); composed_name(name) == wanted)
            found.push_back(std::move(name));
    // Two entries can look alike, such as names that differ just in a broken byte, both shown as
    // U+FFFD. Picking one could hit the wrong file.
    return found.size() == 1 ? found.front() : shown;
}

} // namespace

bool is_folder(const fs::path& path) {
    std::error_code unknown;
    return fs::is_directory(fs::symlink_status(path, unknown));
}

bool leads_to_folder(const fs::path& path) {
    std::error_code unknown;
    return fs::is_directory(path, unknown);
}

bool leads_to_file(const fs::path& path) {
    std::error_code unknown;
    return fs::is_regular_file(path, unknown);
}

bool name_is_taken(const fs::path& path) {
    std::error_code unknown;
    return fs::exists(fs::symlink_status(path, unknown));
}

bool named_within_dir(const fs::path& path, const fs::path& folder) {
    // The added slash keeps "/a/bc" out of "/a/b", while "/a/b" itself still counts. Dots such as
    // ".." are compared as text.
    return (path / "").native().starts_with((folder / "").native());
}

std::string composed_name(std::string_view name) {
    std::string composed, valid = to_valid_utf8(name);
    if (is_ascii(valid)) return valid;
    UErrorCode error = U_ZERO_ERROR;
    const icu::Normalizer2* composing = icu::Normalizer2::getNFCInstance(error);
    icu::StringByteSink<std::string> sink(&composed);
    if (U_SUCCESS(error)) composing->normalizeUTF8(0, valid, sink, nullptr, error);
    return U_SUCCESS(error) ? composed : valid;
}

fs::path path_shown_as(const fs::path& shown) {
    if (is_ascii(shown.native()) || name_is_taken(shown)) return shown;
    fs::path path;
    // The lookup needs the real folder, so it uses the path found so far and not the one shown.
    for (const fs::path& name : shown)
        path /= name_shown_as(path, name);
    return path;
}

} // namespace zizo
