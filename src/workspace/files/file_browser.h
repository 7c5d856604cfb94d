#pragma once

#include "base/json.h"
#include "base/result.h"

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

// What the file tree and the previews of the workspace read. A path is used as it comes, as far as the user's
// own rights reach.
namespace zizo {

struct DirEntryInfo {
    std::string name, path;
    bool is_dir = false; // also for a link to a folder

    FIELDS(DirEntryInfo, name, path, is_dir)
};

struct FoundEntries {
    std::vector<DirEntryInfo> entries;
    bool gave_up = false; // before it had looked at all

    FIELDS(FoundEntries, entries, gave_up)
};

struct FileInfo {
    std::uint64_t size = 0;
    std::string kind;  // "image", "pdf", "docx", "pptx", "sheet", "audio", "video", "text" or "binary"
    bool crlf = false; // of a text: its lines end as on Windows
    std::int64_t modified = 0; // another one for each time that it was written

    FIELDS(FileInfo, size, kind, crlf, modified)
};

Result<std::string> fs_home_dir();
std::optional<std::string> fs_parent_dir(const std::string& path);

// Folders first, each by name, and last of all what is hidden. Without what tools keep for themselves
// (node_modules, .git, ...).
Result<std::vector<DirEntryInfo>> fs_list_dir(const std::string& path);
// What has the query in its name, at most `limit` (30, never more than 100), and what is hidden last.
// Gives up on huge trees.
FoundEntries fs_search_files(const std::string& root, const std::string& query,
                             std::optional<std::uint32_t> limit, std::stop_token stop);

struct NewerText {
    bool grown = false; // what was known stands there still, and this follows it; else it is the whole
    std::string text;
    bool missing = false; // there is no such file

    FIELDS(NewerText, grown, text, missing)
};

Result<FileInfo> fs_file_info(const std::string& path);
Result<std::string> fs_read_text_file(const std::string& path);
// For who knows a text of so many UTF-16 units with this sum (FNV-1a).
Result<NewerText> fs_read_newer_text(const std::string& path, std::uint64_t length, std::int64_t sum);
Result<std::string> fs_read_data_url(const std::string& path); // for pictures and PDF

} // namespace zizo
