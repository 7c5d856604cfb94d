#include "base/json.h"
#include "reader/confinement.h"
#include "reader/pdf_text.h"
#include "workspace/documents/document_text.h"
#include "workspace/documents/slides.h"
#include "workspace/documents/spreadsheet.h"
#include "workspace/documents/word_output.h"

#include <cstdio>
#include <optional>

namespace {

using namespace zizo;

Result<std::string> text_of(const std::string& path) {
    switch (document_kind(path)) {
    case DocumentKind::word:
        return word_text(path);
    case DocumentKind::presentation:
        return presentation_text(path);
    case DocumentKind::spreadsheet:
        return spreadsheet_text(path);
    case DocumentKind::pdf:
        return pdf_text(path);
    case DocumentKind::plain_text:
        break;
    }
    return plain_text(path);
}

Result<std::string> answer(std::string_view question, const std::string& path,
                           const std::optional<std::string>& sheet) {
    if (question == "text") return text_of(path);
    if (question == "docx") return write_record(TRY(docx_preview(path)));
    if (question == "pptx") return write_record(TRY(pptx_slides(path)));
    if (question == "sheet") return write_record(TRY(sheet_preview(path, sheet)));
    return fail("zizo-reader text|docx|pptx|sheet FILE [SHEET]");
}

} // namespace

// Writes the answer, or the sentence that says why there is none, and then ends with 1. Any other end means
// that the document was too much for it.
int main(int count, char** arguments) {
    if (count < 3) return 2;
    confine_this_process();
    const std::optional<std::string> sheet =
        count > 3 ? std::optional<std::string>(arguments[3]) : std::nullopt;
    const auto found = answer(arguments[1], arguments[2], sheet);
    const std::string& said = found ? *found : found.error().sentence;
    const bool written =
        std::fwrite(said.data(), 1, said.size(), stdout) == said.size() && std::fflush(stdout) == 0;
    std::_Exit(!written ? 2 : found ? 0 : 1); // the memory goes faster without being given back
}
