/*
 * Turns Office documents and plain files into text of limited length. Each of the four readers
 * opens its kind of file, writes its content as simple lines and passes the whole through
 * truncate_text_200k(), so they share one limit and one note about what was cut. document_kind()
 * tells a caller which reader suits a path; the readers themselves don't ask it.
 */
#include "workspace/documents/document_text.h"

#include "base/files.h"
#include "base/text.h"
#include "workspace/documents/slides.h"
#include "workspace/documents/spreadsheet.h"
#include "workspace/documents/word_output.h"

#include <fmt/format.h>

#include <unistd.h>

namespace zizo {

namespace {

void write_slide(std::string& text, const SlideInfo& slide) {
    text += fmt::format("## Slide {}{}\n", slide.number, slide.title ? ": " + *slide.title : "");
    // Two blanks for each level, so a line of level 2 starts after four. Breaks within a line
    // become blanks, or the rest would look like a line outside the list.
    for (const SlideLine& line : slide.lines)
        text += fmt::format("{}- {}\n", std::string(2 * line.level, ' '), replace_all(line.text, "\n", " "));
    if (slide.notes) text += fmt::format("Notes: {}\n", *slide.notes);
    text += '\n';
}

// False when the text is long enough.
bool write_sheet(std::string& text, const SheetWindow& window) {
    // The totals describe the sheet, whose window need not hold all of it.
    text += fmt::format("## Sheet: {} ({} rows x {} columns)\n", window.sheet, window.total_rows,
                        window.total_cols);
    for (const auto& row : window.rows) {
        text += join(row, "\t");
        // Measured before the line break is added. A text that stops here therefore has at least
        // 200,001 bytes, and truncate_text_200k() is certain to add its note.
        const bool is_enough = text.size() >= longest_document_text;
        text += '\n';
        if (is_enough) return false;
    }
    text += '\n';
    return true;
}

} // namespace

DocumentKind document_kind(const std::string& path) {
    static constexpr std::string_view word[] = {"docx", "docm", "dotx", "dotm"};
    static constexpr std::string_view presentation[] = {"pptx", "pptm", "ppsx", "potx"};
    static constexpr std::string_view spreadsheet[] = {"xlsx", "xlsm", "xlsb", "xls", "xla", "ods"};
    // Lower case makes "REPORT.DOCX" a Word document too. Unknown endings, and none at all, fall
    // through to plain text.
    const std::string extension = file_extension_lower(path);
    if (is_one_of(extension, word)) return DocumentKind::word;
    if (is_one_of(extension, presentation)) return DocumentKind::presentation;
    if (is_one_of(extension, spreadsheet)) return DocumentKind::spreadsheet;
    return extension == "pdf" ? DocumentKind::pdf : DocumentKind::plain_text;
}

Result<std::string> word_text(const std::string& path) {
    const OfficePackage package = TRY(open_office_zip(path));
    // Pictures are left out when parsing, since the text has no use for them.
    return truncate_text_200k(docx_blocks_to_text(TRY(docx_parse(package, Pictures::left_out))));
}

Result<std::string> presentation_text(const std::string& path) {
    const std::vector<SlideInfo> slides = TRY(doc_read_pptx_worker(path));
    std::string text;
    for (const SlideInfo& slide : slides)
        write_slide(text, slide);
    return truncate_text_200k(std::move(text));
}

Result<std::string> spreadsheet_text(const std::string& path) {
    // The size is checked before the workbook is opened, which is the costly step.
    TRY(preview_size_guard(path));
    const std::unique_ptr<Workbook> workbook = TRY(open_spreadsheet(path));
    std::string text;
    for (const std::string& sheet : workbook->sheets())
        if (!write_sheet(text, TRY(sheet_read_window(*workbook, sheet)))) break;
    return truncate_text_200k(std::move(text));
}

Result<std::string> plain_text(const std::string& path) {
    constexpr std::uint64_t most_read = 400'000;
    constexpr std::size_t looked_at = 8'192;
    const auto bytes = read_file(path, most_read);
    if (!bytes) {
        // Asked only after the failure, to choose the verb: "read" when the file may be read,
        // "open" when it is missing or forbidden.
        const bool was_opened = ::access(path.c_str(), R_OK) == 0;
        return fail(
            fmt::format("Could not {} {}: {}", was_opened ? "read" : "open", path, bytes.error().sentence));
    }
    // A zero byte marks the file as binary, but only within the first 8,192 bytes; a later one
    // goes unnoticed.
    if (std::string_view(*bytes).substr(0, looked_at).find('\0') != std::string_view::npos)
        return fail("It's a binary file, so there's no text to share.");
    // The repair comes before the cut, so the limit applies to the bytes that are handed on.
    return truncate_text_200k(to_valid_utf8(*bytes));
}

std::string truncate_text_200k(std::string text) {
    // A text of exactly 200,000 bytes stays as it is. The note comes on top of the limit, so a
    // second call would cut it off and add it anew.
    if (text.size() <= longest_document_text) return text;
    text.resize(first_bytes(text, longest_document_text).size());
    return text + "\n… (truncated)";
}

} // namespace zizo
