#include "reader/pdf_text.h"

#include "base/text.h"
#include "workspace/documents/document_text.h"
#include "workspace/documents/office_package.h"

#include <memory>
#include <poppler-document.h>
#include <poppler-global.h>
#include <poppler-page.h>

namespace zizo {

namespace {

// Keeps what the library says first; what follows is mostly a consequence.
void keep_first_message(const std::string& message, void* kept) {
    if (auto& first = *static_cast<std::string*>(kept); first.empty()) first = message;
}

std::string page_text(const poppler::document& document, int number) {
    const std::unique_ptr<poppler::page> page(document.create_page(number));
    if (!page) return {};
    const auto text = page->text(poppler::rectf(), poppler::page::non_raw_non_physical_layout).to_utf8();
    return std::string(text.data(), text.size());
}

} // namespace

Result<std::string> pdf_text(const std::string& path) {
    TRY(preview_size_guard(path));
    std::string message;
    poppler::set_debug_error_function(keep_first_message, &message);
    const std::unique_ptr<poppler::document> document(poppler::document::load_from_file(path));
    if (!document)
        return fail("Could not read this PDF: " +
                    (message.empty() ? "it is damaged" : to_valid_utf8(message)));
    if (document->is_locked()) return fail("Could not read this PDF: it is protected by a password");

    std::string text;
    bool says_something = false;
    for (int number = 0; number < document->pages(); ++number) {
        const std::string page = page_text(*document, number);
        says_something = says_something || !is_blank(page);
        if (text.size() <= longest_document_text) text += page;
        if (says_something && text.size() > longest_document_text) break;
    }
    if (!says_something)
        return fail("This PDF has no text layer (it is probably scanned images). Open it and use "
                    "capture_screen, or ask Zizo to look at it on screen.");
    return truncate_text_200k(std::move(text));
}

} // namespace zizo
