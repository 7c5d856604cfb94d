#include "workspace/documents/plain_text.h"

#include "base/files.h"
#include "base/text.h"

#include <fmt/format.h>

#include <unistd.h>

namespace zizo {

std::string file_extension_lower(const fs::path& path) {
    const std::string extension = path.extension();
    return extension.empty() ? extension : lower_case(to_valid_utf8(extension).substr(1));
}

DocumentKind document_kind(const std::string& path) {
    static constexpr std::string_view word[] = {"docx", "docm", "dotx", "dotm"};
    static constexpr std::string_view presentation[] = {"pptx", "pptm", "ppsx", "potx"};
    static constexpr std::string_view spreadsheet[] = {"xlsx", "xlsm", "xlsb", "xls", "xla", "ods"};
    const std::string extension = file_extension_lower(path);
    if (is_one_of(extension, word)) return DocumentKind::word;
    if (is_one_of(extension, presentation)) return DocumentKind::presentation;
    if (is_one_of(extension, spreadsheet)) return DocumentKind::spreadsheet;
    return extension == "pdf" ? DocumentKind::pdf : DocumentKind::plain_text;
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
