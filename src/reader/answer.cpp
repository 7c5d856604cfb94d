/*
 * Answers one question about one document by passing it to the reader for that format. For "text"
 * the kind of the document decides which reader that is; for the previews the question itself
 * does, whatever the file is. Failures of the readers are passed on.
 */
#include "reader/answer.h"

#include "base/json.h"
#include "reader/document_text.h"
#include "reader/office/slides.h"
#include "reader/office/word_output.h"
#include "reader/sheets/spreadsheet.h"

namespace zizo {

namespace {

Result<std::string> text_of(const std::string& path) {
    switch (document_kind(path)) {
    case DocumentKind::word:
        return word_text(path);
    case DocumentKind::presentation:
        return presentation_text(path);
    case DocumentKind::spreadsheet:
        return spreadsheet_text(path);
    case DocumentKind::pdf:
    case DocumentKind::plain_text:
        break;
    }
    // PDF and plain text end here: they are known kinds, but not read in this way.
    return fail("It is no Office document.");
}

} // namespace

Result<std::string> answer(std::string_view question, const std::string& path,
                           const std::optional<std::string>& sheet) {
    if (question == "text") return text_of(path);
    if (question == "docx") return write_record(TRY(doc_read_docx_worker(path)));
    if (question == "pptx") return write_record(TRY(doc_read_pptx_worker(path)));
    if (question == "sheet") return write_record(TRY(doc_read_sheet_worker(path, sheet)));
    // An unknown question gets the usage line as its failure.
    return fail("zizo-reader text|docx|pptx|sheet FILE [SHEET]");
}

} // namespace zizo
