// The text of a PDF, by Poppler.
#include "reader/pdf_text.h"

#include "base/text.h"
#include "reader/document_text.h"
#include "reader/office/office_package.h"

#include <memory>
#include <poppler-document.h>
#include <poppler-global.h>
#include <poppler-page.h>

namespace zizo {

namespace {

// Keeps what the library says first, without its "error: " before it. What follows is mostly a consequence.
void keep_first_message(const std::string& message, void* kept) {
    auto& first = *static_cast<std::string*>(kept);
    // Only the first call finds the string empty. The text starts behind the first ": ", so
    // "error: no trailer" is kept as "no trailer".
    if (first.empty())
        first = to_valid_utf8(message.contains(": ") ? message.substr(message.find(": ") + 2) : message);
}

std::unexpected<Failure> could_not_read(const std::string& why) {
    return fail("Could not read this PDF: " + (why.empty() ? "it is damaged" : why));
}

// None means that the page could not be made at all, while a page without text gives an empty
// string. pdf_text needs the difference to tell a damaged document from a scanned one.
std::optional<std::string> page_text(const poppler::document& document, int number) {
    const std::unique_ptr<poppler::page> page(document.create_page(number));
    if (!page) return std::nullopt;
    const auto text = page->text(poppler::rectf(), poppler::page::non_raw_non_physical_layout).to_utf8();
    // The bytes have no closing zero, so their count goes along.
    return std::string(text.data(), text.size());
}

} // namespace

Result<std::string> pdf_text(const std::string& path) {
    TRY(preview_size_guard(path));
    std::string message;
    poppler::set_debug_error_function(keep_first_message, &message);
    const std::unique_ptr<poppler::document> document(poppler::document::load_from_file(path));
    if (!document) return could_not_read(message);
    if (document->is_locked()) return could_not_read("it is protected by a password");

    std::string text;
    bool has_a_page = false, says_something = false;
    for (int number = 0; number < document->pages(); ++number) {
        const auto page = page_text(*document, number);
        if (!page) continue;
        has_a_page = true;
        says_something = says_something || !is_blank(*page);
        // Past the limit nothing more is added, but while all pages so far were blank the reading
        // goes on: one word on a later page decides that there is a text layer.
        if (text.size() <= longest_document_text) text += *page;
        if (says_something && text.size() > longest_document_text) break;
    }
    // A document of zero pages ends here, too.
    if (!has_a_page) return could_not_read(message);
    if (!says_something)
        return fail("This PDF has no text layer (it is probably scanned images). Open it and use "
                    "capture_screen, or ask Zizo to look at it on screen.");
    return truncate_text_200k(std::move(text));
}

} // namespace zizo
