#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

// What the program and its reader of documents both have to know. Nothing here parses a stranger's file.
namespace zizo {

// All by the name alone.
enum class DocumentKind { word, presentation, spreadsheet, pdf, plain_text };
DocumentKind document_kind(const std::string& path);
bool is_document(std::string_view path);                // quick, for thousands of names
std::string_view preview_kind(const std::string& path); // as `FileInfo::kind`; empty: the content decides
std::string picture_type(const std::string& path);      // "image/png"; empty: no picture that a page can show

constexpr std::size_t longest_document_text = 200'000; // bytes; a line that says so follows what was cut
std::string truncate_text_200k(std::string text);

} // namespace zizo
