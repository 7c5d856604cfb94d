#include "workspace/documents/plain_text.h"

#include "base/files.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <unistd.h>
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

Result<std::string> plain_text(const std::string& path) {
    constexpr std::uint64_t most_read = 400'000;
    constexpr std::size_t looked_at = 8'192;
    const auto bytes = read_file(path, most_read);
    if (!bytes) {
        const bool was_opened = ::access(path.c_str(), R_OK) == 0;
        return fail(
            fmt::format("Could not {} {}: {}", was_opened ? "read" : "open", path, bytes.error().sentence));
    }
    if (std::string_view(*bytes).substr(0, looked_at).find('\0') != std::string_view::npos)
        return fail("It's a binary file, so there's no text to share.");
    return truncate_text_200k(to_valid_utf8(*bytes));
}

std::string truncate_text_200k(std::string text) {
    if (text.size() <= longest_document_text) return text;
    text.resize(first_bytes(text, longest_document_text).size());
    return text + "\n… (truncated)";
}

} // namespace zizo
