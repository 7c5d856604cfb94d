#pragma once

#include "base/json_text.h"
#include "base/result.h"

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

// Reads documents for the user and for the agent. They may come from strangers, so a program of its own reads
// each, with little memory, little time and next to no rights: whatever a document does to it, the worst for
// us is a sentence that says it could not be read. All of this waits for a disk.
namespace zizo {

// How the reader begins its error stream where the kernel denies it its sandbox. It goes to our log.
inline constexpr char not_confined[] = "zizo-reader cannot confine itself: ";

// Any file as plain text: Word, PowerPoint, spreadsheets, PDF by their names, everything else as it stands.
// At most 200,000 bytes, and then a line that says that there is more.
Result<std::string> extract_document_text(const std::string& path, std::stop_token stop = {});

// For the previews: a DocxPreview, a list of SlideInfo, a SheetWindow.
Result<JsonText> doc_read_docx(const std::string& path, std::stop_token stop);
Result<JsonText> doc_read_pptx(const std::string& path, std::stop_token stop);
Result<JsonText> doc_read_sheet(const std::string& path, const std::optional<std::string>& sheet,
                                std::stop_token stop);

// The command for a program that isn't ours and may run what a stranger has written: like the reader, it has
// no right but to read. Where that can't be had it ends with 127, as if it weren't there.
std::vector<std::string> only_reading(std::vector<std::string> command);

} // namespace zizo
