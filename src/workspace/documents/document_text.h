#pragma once

#include "base/result.h"

#include <string>

// The plain text of documents, as a person or a model reads it.
namespace zizo {

enum class DocumentKind { word, presentation, spreadsheet, pdf, plain_text };
DocumentKind document_kind(const std::string& path); // by the name alone

Result<std::string> word_text(const std::string& path);
Result<std::string> presentation_text(const std::string& path);
Result<std::string> spreadsheet_text(const std::string& path);
Result<std::string> plain_text(const std::string& path);

constexpr std::size_t longest_document_text = 200'000; // bytes; a line that says so follows what was cut
std::string truncate_text_200k(std::string text);

} // namespace zizo
