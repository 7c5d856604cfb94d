#pragma once

#include "base/result.h"

#include <filesystem>
#include <string>

// What the program and its reader of documents both have to know. Nothing here parses a stranger's file.
namespace zizo {

std::string file_extension_lower(const std::filesystem::path& path);

enum class DocumentKind { word, presentation, spreadsheet, pdf, plain_text };
DocumentKind document_kind(const std::string& path); // by the name alone

Result<std::string> plain_text(const std::string& path);

constexpr std::size_t longest_document_text = 200'000; // bytes; a line that says so follows what was cut
std::string truncate_text_200k(std::string text);

} // namespace zizo
