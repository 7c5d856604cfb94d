/*
 * Tells from a file's name alone what kind of document or medium it is, and shortens long text.
 * The questions about names end at one table of extensions, which known_kind searches:
 * document_kind and preview_kind read a column of the row it finds, is_document first sorts out
 * names cheaply, and picture_type builds on preview_kind. A name without a row is plain text with
 * an empty preview.
 */
#include "workspace/documents/plain_text.h"

#include "base/files.h"
#include "base/text.h"

#include <algorithm>
#include <vector>

namespace zizo {

namespace {

// A new kind of document gets its row here. The pictures beside the names are in the pages' files/icon.tsx.
struct FileKind {
    std::string_view preview;
    DocumentKind document;
    std::vector<std::string_view> extensions;
};

std::string file_extension_lower(const fs::path& path) {
    // An empty extension returns early, as substr(1), which drops the dot, throws on an empty
    // string.
    const std::string extension = path.extension();
    return extension.empty() ? extension : lower_case(to_valid_utf8(extension).substr(1));
}

const FileKind* known_kind(const fs::path& path) {
    using enum DocumentKind;
    static const FileKind kinds[] = {
        {"docx", word, {"docx", "docm", "dotx", "dotm"}},
        {"pptx", presentation, {"pptx", "pptm", "ppsx", "potx"}},
        {"sheet", spreadsheet, {"xlsx", "xlsm", "xlsb", "xls", "xla", "ods"}},
        {"pdf", pdf, {"pdf"}},
        {"image", plain_text, {"png", "jpg", "jpeg", "gif", "webp", "bmp", "ico", "svg", "avif"}},
        {"audio", plain_text, {"mp3", "wav", "ogg", "oga", "m4a", "flac", "aac", "opus", "weba"}},
        {"video", plain_text, {"mp4", "webm", "mov", "mkv", "m4v", "ogv"}},
    };
    const std::string extension = file_extension_lower(path);
    const auto* found = std::ranges::find_if(
        kinds, [&](const FileKind& kind) { return std::ranges::count(kind.extensions, extension) > 0; });
    return found == std::end(kinds) ? nullptr : found;
}

} // namespace

DocumentKind document_kind(const std::string& path) {
    const FileKind* kind = known_kind(path);
    return kind ? kind->document : DocumentKind::plain_text;
}

bool is_document(std::string_view path) {
    // Only the last five bytes count: "notes.txt" leaves "s.txt", whose 't' begins no document's
    // extension, so no path is built. A new document extension that is longer than four letters,
    // or begins with none of d, o, p and x, needs a change here too.
    constexpr std::size_t longest = std::string_view(".docx").size();
    const std::string_view end = path.substr(path.size() - std::min(path.size(), longest));
    // Without a dot npos + 1 is 0, which the next line rejects.
    const std::size_t letter = end.rfind('.') + 1;
    return letter > 0 && letter < end.size() && std::string_view("dopxDOPX").contains(end[letter]) &&
           document_kind(std::string(path)) != DocumentKind::plain_text;
}

std::string_view preview_kind(const std::string& path) {
    const FileKind* kind = known_kind(path);
    return kind ? kind->preview : "";
}

std::string picture_type(const std::string& path) {
    if (preview_kind(path) != "image") return "";
    const std::string extension = file_extension_lower(path);
    if (extension == "jpg") return "image/jpeg";
    if (extension == "ico") return "image/x-icon";
    return "image/" + (extension == "svg" ? "svg+xml" : extension);
}

std::string truncate_text_200k(std::string text) {
    if (text.size() <= longest_document_text) return text;
    // The note comes on top of the limit, so the result can be longer than longest_document_text.
    text.resize(first_bytes(text, longest_document_text).size());
    return text + "\n… (truncated)";
}

} // namespace zizo
