/*
 * Turns Word, PowerPoint and spreadsheet files into plain text of limited length. Each entry
 * function parses its file with the reader for that format, adds a heading for each slide, sheet
 * or extra Word part, and hands the result to truncate_text_200k. Nothing is kept between calls,
 * and a failure in opening or parsing is returned in place of any text.
 */
#include "reader/document_text.h"

#include "base/files.h"
#include "base/text.h"
#include "reader/office/slides.h"
#include "reader/office/word_output.h"
#include "reader/sheets/spreadsheet.h"
#include "reader/size_guard.h"

#include <fmt/format.h>

#include <set>

namespace zizo {

namespace {

void write_slide(std::string& text, const SlideInfo& slide) {
    text += fmt::format("## Slide {}{}\n", slide.number, slide.title ? ": " + *slide.title : "");
    // The level gives the indentation, so level 2 is moved in by four spaces. Line breaks become
    // spaces because a second line would no longer belong to its dash.
    for (const SlideLine& line : slide.lines)
        text += fmt::format("{}- {}\n", std::string(2 * line.level, ' '), replace_all(line.text, "\n", " "));
    if (slide.notes) text += fmt::format("Notes: {}\n", *slide.notes);
    text += '\n';
}

// False when the text is long enough.
bool write_sheet(std::string& text, const SheetWindow& window) {
    text += fmt::format("## Sheet: {} ({} rows x {} columns)\n", window.sheet, window.total_rows,
                        window.total_cols);
    for (const auto& row : window.rows) {
        text += join(row, "\t");
        // Measured before the line feed is added, so a text that stops here is at least one byte
        // longer than the limit.
        const bool is_enough = text.size() >= longest_document_text;
        text += '\n';
        if (is_enough) return false;
    }
    text += '\n';
    return true;
}

} // namespace

Result<std::string> word_text(const std::string& path) {
    const OfficePackage package = TRY(open_office_zip(path));
    std::string text = docx_blocks_to_text(TRY(docx_parse(package, Pictures::left_out)));
    std::set<std::string> written; // the first page's header often says the same as the others'
    for (const DocxPart& part : docx_parse_other_parts(package)) {
        // Compared across all kinds of parts, so a footer that repeats a header is left out too.
        const std::string said = docx_blocks_to_text(part.blocks);
        if (!said.empty() && written.insert(said).second) text += fmt::format("\n[{}]\n{}", part.name, said);
    }
    return truncate_text_200k(std::move(text));
}

Result<std::string> presentation_text(const std::string& path) {
    const std::vector<SlideInfo> slides = TRY(doc_read_pptx_worker(path));
    std::string text;
    for (const SlideInfo& slide : slides)
        write_slide(text, slide);
    return truncate_text_200k(std::move(text));
}

Result<std::string> spreadsheet_text(const std::string& path) {
    TRY(preview_size_guard(path));
    const std::unique_ptr<Workbook> workbook = TRY(open_spreadsheet(path));
    std::string text;
    // Stops at the first sheet that fills the text, so the later ones aren't read at all.
    for (const std::string& sheet : workbook->sheets())
        if (!write_sheet(text, TRY(sheet_read_window(*workbook, sheet)))) break;
    return truncate_text_200k(std::move(text));
}

} // namespace zizo
