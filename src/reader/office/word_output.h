#pragma once

#include "base/record.h"
#include "reader/office/word.h"

#include <span>
#include <string>

namespace zizo {

struct DocxPreview {
    std::string html;
    std::uint64_t words = 0; // of the plain text, with its markers
    bool truncated = false;  // the HTML was cut, the words were not

    FIELDS(DocxPreview, html, words, truncated)
};

Result<DocxPreview> doc_read_docx_worker(const std::string& path);

// A fragment for the page, which styles its classes. A long one ends after the block that made it too long;
// then `truncated` is set.
std::string docx_blocks_to_html(std::span<const DocxBlock> blocks, bool& truncated);
std::string docx_blocks_to_text(std::span<const DocxBlock> blocks);

} // namespace zizo
